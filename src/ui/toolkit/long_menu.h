#pragma once

#include <QElapsedTimer>
#include <QMenu>

// A menu for many items: it scrolls when it would be higher than two thirds of the screen, and typing selects
// the first item that begins with the typed text.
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
