/*
 * Creates the labels, buttons and other small controls of the toolkit, and has helpers for menus,
 * clicks and text fields. The button functions build on each other: primaryButton() and
 * linkButton() start from pushButton(), while menuButton() and helpButton() start from
 * iconButton(), which starts from toolButton(). Thus they share the handling of Return in
 * PressedByReturn. The controls are made without a parent, so the caller has to place them in a
 * window or layout. Label takes its colour from the application's palette and renews it when the
 * palette changes.
 */
#include "ui/toolkit/controls.h"

#include "ui/toolkit/help.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/style.h"
#include "ui/toolkit/theme.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QProgressBar>
#include <QTextDocument>
#include <QTimer>
#include <QToolTip>

namespace
{

// Return presses the button with a visible focus ring. If there is none, it presses the window's default
// button.
template <class Button>
class PressedByReturn : public Button
{
    void keyPressEvent(QKeyEvent *event) override
    {
        // Enter on the keypad carries KeypadModifier and still counts; Shift+Return doesn't.
        const bool isReturn = (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) &&
                              !(event->modifiers() & ~Qt::KeypadModifier);
        if (isReturn && event->isAutoRepeat())
            return;   // one press must not confirm the next dialog, too
        if (!isReturn || !this->window()->testAttribute(Qt::WA_KeyboardFocusChange))
            Button::keyPressEvent(event);
        else if (this->menu())
            this->showMenu();
        else
            this->click();
    }
};

}   // namespace

QString removeMnemonics(const QString &label)
{
    QString text = label;
    // The search goes on behind the character that follows a removed "&", so a doubled one leaves
    // one: "&Open" gives "Open", and "R&&B" gives "R&B".
    for (qsizetype at = text.indexOf('&'); at >= 0; at = text.indexOf('&', at + 1))
        text.remove(at, 1);
    return text;
}

Label::Label(const QString &text, Tone tone, QWidget *parent) : QLabel(parent), tone_(tone)
{
    setTextFormat(Qt::PlainText);
    // applyTone() compares the colour of foregroundRole() but sets that of WindowText, so the two
    // must be the same role.
    setForegroundRole(QPalette::WindowText);
    setText(text);
    applyTone();
}

void Label::setTone(Tone tone)
{
    tone_ = tone;
    applyTone();
}

void Label::applyTone()
{
    const QColor color = toneColor(tone_, QApplication::palette());
    // setPalette() sends PaletteChange, which calls this method again through event(). This test
    // ends the recursion.
    if (palette().color(QPalette::Active, foregroundRole()) == color)
        return;
    // Starts from an empty palette, so that other roles, and the colour of a disabled label, are
    // still inherited.
    QPalette newPalette;
    for (const QPalette::ColorGroup group : {QPalette::Active, QPalette::Inactive})
        newPalette.setColor(group, QPalette::WindowText, color);
    setPalette(newPalette);
}

void Label::setElideMode(Qt::TextElideMode mode)
{
    elideMode_ = mode;
    updateGeometry();
}

QSize Label::minimumSizeHint() const
{
    if (elideMode_ == Qt::ElideNone)
        return QLabel::minimumSizeHint();
    // Lets a layout make the label narrower than its text, which is then elided. A text shorter
    // than scaled(32) keeps its full width.
    return {std::min(scaled(32), sizeHint().width()), fontMetrics().height()};
}

bool Label::event(QEvent *event)
{
    if (event->type() == QEvent::PaletteChange)
        applyTone();
    // Shows the whole text if it is cut off and the label has no tooltip of its own. The
    // conversion keeps characters such as "<" from being read as markup.
    if (event->type() == QEvent::ToolTip && elideMode_ != Qt::ElideNone && toolTip().isEmpty() &&
        sizeHint().width() > width()) {
        QToolTip::showText(static_cast<QHelpEvent *>(event)->globalPos(), Qt::convertFromPlainText(text()),
                           this);
        return true;
    }
    return QLabel::event(event);
}

void Label::paintEvent(QPaintEvent *event)
{
    if (elideMode_ == Qt::ElideNone)
        return QLabel::paintEvent(event);
    QPainter painter(this);
    painter.drawText(contentsRect(), static_cast<int>(alignment()) | Qt::TextSingleLine,
                     fontMetrics().elidedText(text(), elideMode_, contentsRect().width()));
}

static Label *labelWithFont(const QFont &font, const QString &text, Tone tone = Tone::Normal)
{
    auto *const label = new Label(text, tone);
    label->setFont(font);
    return label;
}

Label *titleLabel(const QString &text)
{
    return labelWithFont(titleFont(), text);
}

Label *headingLabel(const QString &text)
{
    return labelWithFont(boldFont(), text);
}

Label *noteLabel(const QString &text)
{
    Label *const label = labelWithFont(noteFont(), text, Tone::Secondary);
    label->setWordWrap(true);
    return label;
}

Label *buddyLabel(const QString &text, QWidget *control)
{
    auto *const label = new Label(text);
    label->setBuddy(control);
    // A name that the caller has set is kept. Otherwise "&Title" gives the control the name
    // "Title".
    if (control->accessibleName().isEmpty())
        control->setAccessibleName(removeMnemonics(text));
    return label;
}

IconLabel::IconLabel(const QIcon &icon, int size, QWidget *parent) : QWidget(parent), icon_(icon)
{
    setFixedSize(scaled(size), scaled(size));
}

void IconLabel::setIcon(const QIcon &icon)
{
    icon_ = icon;
    update();
}

void IconLabel::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    icon_.paint(&painter, rect(), Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
}

QPushButton *pushButton(const char *name, const QString &text, const QString &iconName)
{
    QPushButton *const button = new PressedByReturn<QPushButton>;
    button->setObjectName(name);
    button->setText(text);
    button->setIcon(icon(iconName));
    // In a dialog, a push button with autoDefault would take Return from the default button as
    // soon as it has the focus.
    button->setAutoDefault(false);
    return button;
}

QPushButton *primaryButton(const char *name, const QString &text, const QString &iconName)
{
    QPushButton *const button = pushButton(name, text);
    // Other styles don't fill the button, so its icon needs the usual colour.
    const bool isFilled = dynamic_cast<FlatStyle *>(QApplication::style());
    // The style and the colour are read once, when the button is made, so applyTheme() must have
    // run before.
    button->setIcon(isFilled ? icon(iconName, button->palette().color(QPalette::HighlightedText))
                             : icon(iconName));
    button->setProperty(PrimaryProperty, true);
    button->setFont(boldFont());
    return button;
}

QToolButton *toolButton(const char *name, const QString &text, const QString &iconName)
{
    QToolButton *const button = new PressedByReturn<QToolButton>;
    button->setObjectName(name);
    button->setText(text);
    button->setIcon(icon(iconName));
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setAutoRaise(true);
    // This has an effect once a menu is set, as in menuButton(): a press then opens it without a
    // delay.
    button->setPopupMode(QToolButton::InstantPopup);
    return button;
}

QToolButton *iconButton(const char *name, const QString &text, const QString &iconName, bool framed)
{
    QToolButton *const button = toolButton(name, text, iconName);
    button->setToolButtonStyle(Qt::ToolButtonIconOnly);
    button->setAutoRaise(!framed);
    // The text is not drawn on such a button, so the tooltip and the accessible name have to carry
    // it.
    button->setToolTip(removeMnemonics(text));
    button->setAccessibleName(removeMnemonics(text));
    return button;
}

QToolButton *menuButton(const char *name, const QString &text, QMenu *menu)
{
    QToolButton *const button = iconButton(name, text, "three-dots");
    // QToolButton doesn't take ownership of the menu, so the caller must see to its deletion.
    button->setMenu(menu);
    return button;
}

QCheckBox *checkBox(const char *name, const QString &text)
{
    auto *const box = new QCheckBox(text);
    box->setObjectName(name);
    return box;
}

QPushButton *linkButton(const char *name, const QString &text)
{
    QPushButton *const button = pushButton(name, text);
    QFont font = button->font();
    font.setUnderline(true);
    button->setFont(font);
    button->setFlat(true);
    button->setProperty(LinkProperty, true);
    button->setCursor(Qt::PointingHandCursor);
    // Keeps a layout from stretching the button, so that empty space beside the text is not
    // clickable.
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    return button;
}

QToolButton *helpButton(const QString &section)
{
    QToolButton *const button = iconButton("help", "Help", "question-circle");
    QObject::connect(button, &QToolButton::clicked, button, [=] { showUserGuide(button, section); });
    return button;
}

QProgressBar *progressBar(const char *name, const QString &accessibleName, bool quiet)
{
    auto *const bar = new QProgressBar;
    bar->setObjectName(name);
    bar->setAccessibleName(accessibleName);
    bar->setTextVisible(false);
    bar->setProperty(QuietProperty, quiet);
    bar->setFixedHeight(scaled(quiet ? 4 : 8));
    return bar;
}

// Runs the function at once if no mouse button is down, and otherwise checks again after the
// double-click interval. With 400 ms, a button released after 100 ms leads to a call at 400 ms,
// and one released after 500 ms to a call at 800 ms. If the context is deleted while waiting, the
// function is never called.
void afterClick(QObject *context, std::function<void()> function)
{
    if (QGuiApplication::mouseButtons() == Qt::NoButton)
        return function();
    QTimer::singleShot(QApplication::doubleClickInterval(), context,
                       [context, function = std::move(function)] { afterClick(context, function); });
}

void popUpMenu(QMenu *menu, QWidget *below)
{
    // A menu without a parent gets one, and is deleted with it at the latest. The flags are passed
    // on because setParent() would otherwise turn the menu into an embedded widget.
    if (!menu->parent())
        menu->setParent(below, menu->windowFlags());
    // The menu deletes itself on closing, so it must have been created with new and can't be shown
    // again. popup() returns while it is still open.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(below->mapToGlobal(QPoint(0, below->height())));
}

bool isTextField(const QWidget *control)
{
    // A drop-down list counts only if the user can type in it. A null control gives false.
    const auto *const box = qobject_cast<const QComboBox *>(control);
    return (box && box->isEditable()) || qobject_cast<const QLineEdit *>(control) ||
           qobject_cast<const QAbstractSpinBox *>(control);
}

void insertText(QLineEdit *field, const QString &text)
{
    // The text goes behind a selection instead of replacing it, since setCursorPosition()
    // deselects: in "abcd" with "bc" selected, inserting "X" gives "abcXd".
    const int position = field->hasSelectedText() ? field->selectionEnd() : field->cursorPosition();
    field->setFocus();
    field->setCursorPosition(position);
    field->insert(text);
}

QString escapeMnemonics(const QString &text)
{
    // Qt shows "&&" in a label as one "&". removeMnemonics() reverses this: "R&B" becomes "R&&B"
    // and then "R&B" again.
    return QString(text).replace('&', "&&");
}
