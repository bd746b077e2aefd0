#pragma once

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
    // Given the typed text, returns the suggestions. Without it they are autoCompleteMatches as they stand.
    std::function<QStringList(const QString &text)> liveUpdateMatches;

    void complete();   // typing calls it; call it when suggestions have arrived late
    bool isListShown() const;
    void takeSelectedMatch();   // and closes the list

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
    bool didEscape_ = false;
};
