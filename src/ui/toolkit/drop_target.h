#pragma once

#include <QObject>

#include <functional>

class QMimeData;
class QWidget;

// Makes a widget take drops, and outlines it while one that it would take is over it. Belongs to the widget.
class QXDropTarget : public QObject
{
public:
    QXDropTarget(QWidget *widget, std::function<bool(const QMimeData *)> accepts,
                 std::function<void(const QMimeData *)> drop);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    std::function<bool(const QMimeData *)> accepts_;
    std::function<void(const QMimeData *)> drop_;
    QWidget *outline_;
};
