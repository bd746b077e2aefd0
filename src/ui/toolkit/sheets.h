#pragma once

#include <QDialog>

#include <functional>

class Footer;
class QPushButton;
class QVBoxLayout;

// Dialogs never run a nested event loop. Each of these functions calls back exactly once, unless the parent
// is destroyed first, and deletes its dialog afterwards. The dialogs are modal for the parent's window, or
// for the application if there is no parent. Texts are shown without interpreting markup.

// Whether the user works in another window of the application than this widget's, or in one of its dialogs.
bool isOtherWindowActive(const QWidget *widget);

// A sheet of a window that isn't active opens without taking the keys.
// The result is 1 when the dialog was accepted, 0 when it was cancelled, or the value that it passed to
// done().
void runSheet(QDialog *sheet, QWidget *parent, std::function<void(int result)> done = {});

void tell(QWidget *parent, const QString &message, const QString &detail = {},
          std::function<void()> done = {});
// As tell(), but returns the sheet, so that it can be closed when the message no longer applies.
QDialog *openMessage(QWidget *parent, const QString &message, const QString &detail = {},
                     std::function<void()> done = {});
// Shows "Cancel" and a button whose text names the action.
QDialog *ask(QWidget *parent, const QString &question, const QString &detail, const QString &acceptText,
             std::function<void(bool accepted)> done);
// Calls the function several times a second while the sheet exists. It can close a question that no longer
// applies.
void checkWhileOpen(QDialog *sheet, std::function<void()> check);
// Shows "Cancel" until the condition is met.
void waitWithSheet(QWidget *parent, const QString &message, const QString &detail,
                   std::function<bool()> condition, std::function<void(bool isMet)> done);
// The first choice is the default. The callback gets the index of the choice; Escape selects the last one.
void askChoice(QWidget *parent, const QString &question, const QString &detail, const QStringList &choices,
               std::function<void(int choice)> done);

// The base class of dialogs, with a body above a footer. Its buttons have the object names "accept" and
// "cancel"; override accept() to check the input before closing.
class Sheet : public QDialog
{
    Q_OBJECT

public:
    explicit Sheet(const QString &title, int margin = 24);

    QVBoxLayout *body() const { return body_; }
    Footer *footer() const { return footer_; }
    QPushButton *addAcceptButton(const QString &text = "OK");   // the default button
    QPushButton *addCancelButton(const QString &text = "Cancel");
    void setPreferredSize(int width, int height = 0);   // before scaling; at least what the layout needs
    QSize sizeHint() const override;
    void setVisible(bool visible) override;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QVBoxLayout *body_;
    Footer *footer_;
    QSize preferred_;
};
