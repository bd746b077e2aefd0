#pragma once

#include "ui/models/item_roles.h"

#include <QLabel>
#include <QPushButton>
#include <QToolButton>

#include <functional>

class QCheckBox;
class QLineEdit;
class QMenu;
class QProgressBar;

// Labels and buttons in the common style of all windows. "name" is the objectName, by which tests find them.

// Shows its text without interpreting markup, in a tone whose colour follows the palette.
class Label : public QLabel
{
public:
    explicit Label(const QString &text = {}, Tone tone = Tone::Normal, QWidget *parent = nullptr);
    void setTone(Tone tone);
    // Shows one line, which is shortened when the window is too narrow; the tooltip then has the whole text.
    void setElideMode(Qt::TextElideMode mode);
    QSize minimumSizeHint() const override;

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void applyTone();

    Tone tone_;
    Qt::TextElideMode elideMode_ = Qt::ElideNone;
};

Label *titleLabel(const QString &text = {});
Label *headingLabel(const QString &text = {});
Label *noteLabel(const QString &text = {});                 // small, secondary, wrapping
Label *buddyLabel(const QString &text, QWidget *control);   // "&" marks the mnemonic; names the control too

// Shows an icon; the size is given before scaling.
class IconLabel : public QWidget
{
public:
    explicit IconLabel(const QIcon &icon = {}, int size = 16, QWidget *parent = nullptr);
    void setIcon(const QIcon &icon);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QIcon icon_;
};

QPushButton *pushButton(const char *name, const QString &text, const QString &iconName = {});
// A button that is filled with the highlight colour. Use at most one in a window.
QPushButton *primaryButton(const char *name, const QString &text, const QString &iconName = {});
// A flat button with icon and text, for toolbars.
QToolButton *toolButton(const char *name, const QString &text, const QString &iconName);
// A button that shows only an icon; the text is its tooltip and its accessible name.
QToolButton *iconButton(const char *name, const QString &text, const QString &iconName, bool framed = false);
QToolButton *menuButton(const char *name, const QString &text, QMenu *menu);   // three dots
QCheckBox *checkBox(const char *name, const QString &text);
QPushButton *linkButton(const char *name, const QString &text);
QToolButton *helpButton(const QString &section);   // opens the user guide there

// Shows no text. A quiet progress bar is thinner and paler, for details below the main one.
QProgressBar *progressBar(const char *name, const QString &accessibleName, bool quiet = false);

// Opens the menu below the control, and deletes it when it closes.
void popUpMenu(QMenu *menu, QWidget *below);
// Calls the function at once, or when a click that is under way has ended, with a second one that may follow.
// Otherwise, a function that moves controls would let the click hit another one.
void afterClick(QObject *context, std::function<void()> function);
bool isTextField(const QWidget *control);   // of one line; false if there is no control
// Inserts the text after the selection, and gives the field the focus.
void insertText(QLineEdit *field, const QString &text);
// Doubles "&", for buttons and menus that show arbitrary text.
QString escapeMnemonics(const QString &text);
// Returns the text that a label with mnemonics shows.
QString removeMnemonics(const QString &label);
