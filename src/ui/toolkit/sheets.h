#pragma once

#include <QDialog>

#include <functional>

class Footer;
class QPushButton;
class QVBoxLayout;

// Dialogs never run an event loop of their own. Each of these calls back exactly once, unless the parent is
// destroyed first, and deletes its dialog afterwards. They are modal for the parent's window; without a
// parent, for the application. Texts are plain.

// The result is 1 when the dialog was accepted, 0 when cancelled, or what it gave to done().
void runSheet(QDialog *sheet, QWidget *parent, std::function<void(int result)> done = {});

void tell(QWidget *parent, const QString &message, const QString &detail = {},
          std::function<void()> done = {});
// "Cancel" and a button that names what will happen.
void ask(QWidget *parent, const QString &question, const QString &detail, const QString &acceptText,
         std::function<void(bool accepted)> done);
// The first choice is the default one. Gives the index of the choice; Escape gives the last.
void choose(QWidget *parent, const QString &question, const QString &detail, const QStringList &choices,
            std::function<void(int choice)> done);

// The usual form of a dialog: a body with the page's margins, above a footer. Its buttons are named "accept"
// and "cancel"; override accept() to check before closing.
class Sheet : public QDialog
{
    Q_OBJECT

public:
    explicit Sheet(const QString &title, int margin = 24);

    QVBoxLayout *body() const { return body_; }
    Footer *footer() const { return footer_; }
    QPushButton *addAcceptButton(const QString &text = "OK");   // the default button
    QPushButton *addCancelButton(const QString &text = "Cancel");
    void setPreferredSize(int width, int height = 0);   // before scaling; never below what the layout needs
    QSize sizeHint() const override;
    void setVisible(bool visible) override;

private:
    QVBoxLayout *body_;
    Footer *footer_;
    QSize preferred_;
};
