#pragma once

#include <QDeadlineTimer>
#include <QLineEdit>

#include <functional>

class QListWidget;

// A field that lists suggestions while the user types, and completes the text with the first that fits.
class fooAutoCompleteField : public QLineEdit
{
    Q_OBJECT

public:
    explicit fooAutoCompleteField(QWidget *parent = nullptr);

    bool autoCompletes = true;
    int listNumRows = 10;   // 0: no list
    int listWidth = 0;      // 0: the field's
    QStringList autoCompleteMatches;
    // Returns the suggestions for the typed text. If it is not set, autoCompleteMatches are the suggestions.
    std::function<QStringList(const QString &text)> liveUpdateMatches;

    void complete();          // called on typing
    void showLateMatches();   // call it when suggestions arrive later
    bool isListShown() const;
    static inline int noticingTimeMs = 700;   // tests on a busy machine need more
    // Closes a list that opened by itself just now. What the user does then is meant for what it covers.
    void closeUnnoticedList();
    void acceptSelectedMatch();   // and closes the list

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    QString typedText() const;
    void insertMatch(QString match, bool exact);
    void showList(int selected);

    QListWidget *list_ = nullptr;
    QDeadlineTimer unnoticed_;
    bool escapePressed_ = false;
};
