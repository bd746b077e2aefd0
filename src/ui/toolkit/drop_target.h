#pragma once

#include <QObject>

#include <functional>

class QMimeData;
class QWidget;

// Makes a widget accept drops, and outlines it while the user drags acceptable data over it. The widget owns
// it.
class QXDropTarget : public QObject
{
public:
    QXDropTarget(QWidget *widget, std::function<bool(const QMimeData *)> accepts,
                 std::function<void(const QMimeData *, const QPoint &)> drop);   // with the position

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    std::function<bool(const QMimeData *)> accepts_;
    std::function<void(const QMimeData *, const QPoint &)> drop_;
    QWidget *outline_;
};
