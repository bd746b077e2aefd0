#pragma once

#include "ui/models/item_roles.h"

#include <QLabel>
#include <QPushButton>
#include <QToolButton>

class QCheckBox;
class QLineEdit;
class QMenu;
class QProgressBar;

// Labels and buttons in the looks that the windows share. "name" is the objectName, by which tests find them.

// Plain text whatever it holds, in a tone that follows the palette.
class Label : public QLabel
{
public:
    explicit Label(const QString &text = {}, Tone tone = Tone::Normal, QWidget *parent = nullptr);
    void setTone(Tone tone);
    // One line that gives way to a narrow window: it is shortened, and whole in its tooltip.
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

// Shows an icon at the size given before scaling.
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
// Filled with the highlight colour; at most one in a window.
QPushButton *primaryButton(const char *name, const QString &text, const QString &iconName = {});
// Flat, with icon and text; for toolbars.
QToolButton *toolButton(const char *name, const QString &text, const QString &iconName);
// The icon alone; the text is its tooltip and its accessible name.
QToolButton *iconButton(const char *name, const QString &text, const QString &iconName, bool framed = false);
QToolButton *menuButton(const char *name, const QString &text, QMenu *menu);   // three dots
QCheckBox *checkBox(const char *name, const QString &text);
QPushButton *linkButton(const char *name, const QString &text);
QToolButton *helpButton(const QString &section);   // opens the user guide there

// Without text. A quiet one is thinner and paler, for details below the main one.
QProgressBar *progressBar(const char *name, const QString &accessibleName, bool quiet = false);

// Opens the menu below the control, and deletes it when it closes.
void popUpMenu(QMenu *menu, QWidget *below);
// Types the text behind the selection, and gives the field the focus.
void insertText(QLineEdit *field, const QString &text);
QString withoutMnemonics(const QString &text);   // outside text for a button or menu: "&" is doubled
