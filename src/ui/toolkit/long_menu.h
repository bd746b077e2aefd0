#pragma once

#include <QElapsedTimer>
#include <QMenu>

// A menu for many items: it takes two thirds of the screen's height at most, where it scrolls, and typing
// selects the item that begins with the text.
class LongMenu : public QMenu
{
public:
    explicit LongMenu(QWidget *parent = nullptr);

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    bool selectItem(const QString &start, qsizetype from);

    QString typed_;
    QElapsedTimer sinceLastKey_;
};
