/*
 * Builds dialogs for messages, questions and waiting, and opens them without blocking the caller:
 * the answer arrives later through a callback. The helpers fill a Sheet with text and buttons,
 * then pass it to runSheet, which gives it to the parent's window, deletes it after it has
 * finished and reports the result. How it opens depends on whether that window is in front, so
 * that keys typed for something else don't answer a question. The sheet itself works out its size
 * when it is first shown.
 */
#include "ui/toolkit/sheets.h"

#include "core/application.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/dimming.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/minimum_size.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"
#include "ui/toolkit/window_placement.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDialogButtonBox>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPointer>
#include <QTextBoundaryFinder>
#include <QTextDocument>
#include <QTimer>
#include <QWindow>

namespace
{

// A long name without a place for a line break would widen the sheet.
QString elideLongNames(const QString &text, const QFontMetrics &metrics, int width)
{
    QString elided;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Line, text);
    // Cuts the text at the places where a line may break. Only a part that is too wide by itself
    // is shortened in its middle, and blanks at its ends don't count for that. The other parts are
    // joined again unchanged.
    for (qsizetype start = 0, end; (end = finder.toNextBoundary()) >= 0; start = end) {
        const QString part = text.sliced(start, end - start);
        elided += metrics.horizontalAdvance(part.trimmed()) > width
                      ? metrics.elidedText(part, Qt::ElideMiddle, width)
                      : part;
    }
    return elided;
}

Sheet *messageSheet(const QString &message, const QString &detail)
{
    auto *const sheet = new Sheet(toQ(GetAppName()));
    sheet->setObjectName("message");
    constexpr int width = 440;
    sheet->setPreferredSize(width);
    const auto add = [&](Label *label, const char *name) {
        label->setObjectName(name);
        const QString text = label->text();
        label->setText(elideLongNames(text, label->fontMetrics(), scaled(width - 2 * Metrics::pageMargin)));
        // The full text stays available as a tooltip. It is converted, so that characters such as
        // < in a name aren't read as markup.
        if (label->text() != text)
            label->setToolTip(Qt::convertFromPlainText(text));
        label->setWordWrap(true);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        sheet->body()->addWidget(label);
    };
    add(headingLabel(message), "messageText");
    if (!detail.isEmpty())
        add(new Label(detail), "detailText");
    sheet->body()->addStretch();
    sheet->setAccessibleDescription(message + '\n' + detail);
    return sheet;
}

}   // namespace

// Dialogs belong to the window above which they were opened.
static const QWidget *findMainWindow(const QWidget *widget)
{
    while (widget && widget->parentWidget())
        widget = widget->parentWidget();
    return widget;
}

// False if no window of this program is active, so callers that care about other programs must
// check the application state too.
bool isOtherWindowActive(const QWidget *widget)
{
    const QWidget *const active = QApplication::activeWindow();
    return active && findMainWindow(active) != findMainWindow(widget);
}

namespace
{

// Ignores keys that are still typed for another window, until there is a pause or a click. Within a window,
// these are only the blanks of a text that press buttons.
class TypingFilter : public QObject
{
public:
    enum Keys { AllKeys, BlanksOnButtons };

    TypingFilter(QWindow *window, Keys ignored) : QObject(window), ignored_(ignored)
    {
        // Opening counts as the last key, so a key that follows within the pause is still ignored.
        sinceLastKey_.start();
        window->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        constexpr int pauseMs = 1500;
        const bool isKey = event->type() == QEvent::KeyPress;
        // restart() returns the time since the previous key and begins anew, so each key prolongs
        // the wait. Keys at 500 and 1900 ms after opening are both ignored, as the gaps are 500
        // and 1400 ms. One at 3500 ms comes after a gap of 1600 ms and gets through, as do all
        // later ones.
        if (event->type() == QEvent::MouseButtonPress || (isKey && sinceLastKey_.restart() >= pauseMs))
            isOver_ = true;
        return isKey && !isOver_ && (ignored_ == AllKeys || isBlankOfText(*static_cast<QKeyEvent *>(event)));
    }

    // Letters have no effect on a button, so whoever types them doesn't see that it has the focus. A blank
    // without them is meant for it.
    bool isBlankOfText(const QKeyEvent &event)
    {
        const bool isOnButton = qobject_cast<QAbstractButton *>(QApplication::focusWidget()) != nullptr;
        if (event.key() == Qt::Key_Space)
            return isOnButton && isTypingOnButton_;
        // A blank leaves this unchanged, so a second blank in a row is ignored as well. Keys
        // without printable text, such as Tab or Return, reset it.
        isTypingOnButton_ = isOnButton && !event.text().isEmpty() && event.text()[0].isPrint();
        return false;
    }

    Keys ignored_;
    QElapsedTimer sinceLastKey_;
    bool isOver_ = false, isTypingOnButton_ = false;
};

}   // namespace

// Return may be typed next in the active window or program, where it must not answer a question. Some window
// managers activate the sheet nevertheless.
static void openInBackground(QDialog *sheet, QWidget *window)
{
    constexpr int activatingMs = 1000;
    sheet->setAttribute(Qt::WA_ShowWithoutActivating);
    QApplication::alert(window);
    QElapsedTimer clock;
    clock.start();
    // Connected before the sheet opens, to catch an activation caused by opening. Within the first
    // second, the focus goes back to the window that was active before, if it belongs to this
    // program and still exists. Later the user may well have chosen the sheet.
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, sheet,
        [=, typed = QPointer(QApplication::activeWindow())](const QWindow *active) {
            if (active && active == sheet->windowHandle() && clock.elapsed() < activatingMs && typed)
                typed->activateWindow();
        },
        Qt::QueuedConnection);
    sheet->open();
    new TypingFilter(sheet->windowHandle(), TypingFilter::AllKeys);
}

// Returns at once. The callback runs at most once, and not at all if the parent is destroyed
// first, because the parent is the context of its connection.
void runSheet(QDialog *sheet, QWidget *parent, std::function<void(int)> done)
{
    QWidget *const window = parent ? parent->window() : nullptr;
    sheet->setParent(window, sheet->windowFlags() | Qt::Dialog);
    // A panel can be destroyed before its host window, which owns the sheet.
    if (parent && parent != window)
        QObject::connect(parent, &QObject::destroyed, sheet, [sheet] {
            sheet->hide();
            sheet->deleteLater();
        });
    QObject::connect(
        sheet, &QDialog::finished, parent ? parent : sheet,
        [sheet, done = std::move(done)](int result) {
            // Deletion waits for the event loop, so the sheet still exists while the callback
            // runs.
            sheet->deleteLater();
            if (done)
                done(result);
        },
        Qt::SingleShotConnection);
    if (window) {
        // After a click on the blocked window, no key would reach the sheet.
        QObject::connect(
            qApp, &QGuiApplication::focusWindowChanged, sheet,
            [=](const QWindow *active) {
                if (active && active == window->windowHandle() && sheet->isVisible())
                    sheet->activateWindow();
            },
            Qt::QueuedConnection);
        const auto *const host = dynamic_cast<ZKTPanelHostBase *>(window);
        const bool isInFront =
            !isOtherWindowActive(window) && QGuiApplication::applicationState() == Qt::ApplicationActive;
        // A window in front gets the sheet with the mild filter. One that is just coming to the
        // front also gets it normally, but all keys are held back, since they may still be meant
        // for the previous window. Otherwise the sheet opens in the background.
        if (!isInFront && !(host && host->isComingToFront())) {
            openInBackground(sheet, window);
        } else {
            sheet->open();
            // The window handle is sure to exist only after opening, so the filter comes last.
            new TypingFilter(sheet->windowHandle(),
                             isInFront ? TypingFilter::BlanksOnButtons : TypingFilter::AllKeys);
        }
    } else {
        // Without a window to block, the sheet blocks the whole application.
        sheet->setWindowModality(Qt::ApplicationModal);
        sheet->show();
    }
}

void tell(QWidget *parent, const QString &message, const QString &detail, std::function<void()> done)
{
    openMessage(parent, message, detail, std::move(done));
}

QDialog *openMessage(QWidget *parent, const QString &message, const QString &detail,
                     std::function<void()> done)
{
    Sheet *const sheet = messageSheet(message, detail);
    sheet->addAcceptButton();
    // The result is dropped: closing with Escape calls back just like the button.
    runSheet(sheet, parent, [done = std::move(done)](int) {
        if (done)
            done();
    });
    return sheet;
}

QDialog *ask(QWidget *parent, const QString &question, const QString &detail, const QString &acceptText,
             std::function<void(bool)> done)
{
    Sheet *const sheet = messageSheet(question, detail);
    sheet->addCancelButton();
    sheet->addAcceptButton(acceptText)->setFocus();
    // The callback is called without a check, so it must not be empty. Escape counts as a no.
    runSheet(sheet, parent, [done = std::move(done)](int result) { done(result == QDialog::Accepted); });
    return sheet;
}

void checkWhileOpen(QDialog *sheet, std::function<void()> check)
{
    // The timer is a child of the sheet, so the checks end at the latest when the sheet is
    // deleted.
    auto *const timer = new QTimer(sheet);
    QObject::connect(timer, &QTimer::timeout, sheet, std::move(check));
    timer->start(200);
}

void waitWithSheet(QWidget *parent, const QString &message, const QString &detail,
                   std::function<bool()> condition, std::function<void(bool)> done)
{
    Sheet *const sheet = messageSheet(message, detail);
    sheet->addCancelButton()->setFocus();
    // The first check comes after 200 ms, so the sheet appears even if the condition already
    // holds. No button accepts the sheet, so true means that the condition was met, and false that
    // the user gave up.
    checkWhileOpen(sheet, [sheet, condition = std::move(condition)] {
        if (condition())
            sheet->accept();
    });
    runSheet(sheet, parent, [done = std::move(done)](int result) { done(result == QDialog::Accepted); });
}

void askChoice(QWidget *parent, const QString &question, const QString &detail, const QStringList &choices,
               std::function<void(int)> done)
{
    Sheet *const sheet = messageSheet(question, detail);
    const int last = static_cast<int>(choices.size()) - 1;
    // The result is the index plus one, since 0 stands for the last choice and for Escape.
    sheet->addAcceptButton(choices[0])->setFocus();
    for (int index = 1; index < last; ++index) {
        QPushButton *const button = pushButton(qPrintable("choice" + QString::number(index)), choices[index]);
        sheet->footer()->buttons()->addButton(button, QDialogButtonBox::ActionRole);
        // A button with ActionRole triggers neither accepted nor rejected of the box, so it has to
        // finish the sheet itself.
        QObject::connect(button, &QPushButton::clicked, sheet, [=] { sheet->done(index + 1); });
    }
    if (last > 0)
        sheet->addCancelButton(choices[last]);
    runSheet(sheet, parent, [last, done = std::move(done)](int result) { done(result ? result - 1 : last); });
}

Sheet::Sheet(const QString &title, int margin)
    : body_(columnLayout(nullptr, margin, Metrics::groupGap)),
      footer_(new Footer(margin ? margin : Metrics::tableMargin))
{
    setWindowTitle(title);
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    // The stretch gives all extra height to the body, and the footer stays at the bottom.
    column->addLayout(body_, 1);
    column->addWidget(footer_);
    enforceMinimumSize(this);
    keepNewWindowOnScreen(this);
    dimWhileBlocked(this);
    connect(footer_->buttons(), &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(footer_->buttons(), &QDialogButtonBox::rejected, this, &QDialog::reject);
}

QPushButton *Sheet::addAcceptButton(const QString &text)
{
    QPushButton *const button = primaryButton("accept", text);
    footer_->buttons()->addButton(button, QDialogButtonBox::AcceptRole);
    // Return presses the default button even when the focus is on a field that doesn't use the
    // key.
    button->setDefault(true);
    return button;
}

QPushButton *Sheet::addCancelButton(const QString &text)
{
    QPushButton *const button = pushButton("cancel", text);
    footer_->buttons()->addButton(button, QDialogButtonBox::RejectRole);
    return button;
}

void Sheet::setPreferredSize(int width, int height)
{
    preferred_ = {scaled(width), scaled(height)};
}

// A preferred size of 0 means that the contents decide, and the minimum size wins over a smaller
// preference. Wrapped text needs more lines in a narrow sheet, so the height is computed for the
// chosen width and not taken from the default hint.
QSize Sheet::sizeHint() const
{
    const QSize defaultSize = QDialog::sizeHint();
    const int width = std::max(preferred_.width() > 0 ? preferred_.width() : defaultSize.width(),
                               minimumSizeHint().width());
    if (preferred_.height() > 0)
        return {width, std::max(preferred_.height(), minimumSizeHint().height())};
    return {width,
            layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width) : defaultSize.height()};
}

// A key that is held down must not confirm one dialog after the other.
void Sheet::keyPressEvent(QKeyEvent *event)
{
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Only repeats of Return are dropped. A new press still confirms, and other keys may repeat.
    if (!isReturn || !event->isAutoRepeat())
        QDialog::keyPressEvent(event);
}

void Sheet::setVisible(bool visible)
{
    // resize() sets this attribute, so a sheet that is shown again, or was sized by its creator,
    // keeps its size.
    if (visible && !testAttribute(Qt::WA_Resized)) {
        // Qt would limit a new window to two thirds of the screen.
        ensurePolished();
        // The style must be applied before this, as its fonts and margins enter into the size
        // hint. The limit leaves room for the window's frame.
        resize(sizeHint().boundedTo(largestWindowSize(this)));
        orderTabsByLayout(this);
    }
    QDialog::setVisible(visible);
}
