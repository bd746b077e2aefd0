/*
 * Handles a widget's drag events in an event filter, so that the widget needs no subclass.
 * Entering data is put to accepts_; if it agrees, the outline appears, and its visibility is the
 * state that later moves rely on. A drop asks again, then hands data and position to drop_.
 */
#include "ui/toolkit/drop_target.h"

#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QDropEvent>
#include <QWidget>

namespace
{

class Outline : public QWidget
{
public:
    explicit Outline(QWidget *parent) : QWidget(parent)
    {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        hide();
    }

private:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        paintFocusRing(painter, rect(), palette(), scaled(Metrics::cardRadius));
    }
};

}   // namespace

QXDropTarget::QXDropTarget(QWidget *widget, std::function<bool(const QMimeData *)> accepts,
                           std::function<void(const QMimeData *, const QPoint &)> drop)
    : QObject(widget), accepts_(std::move(accepts)), drop_(std::move(drop)), outline_(new Outline(widget))
{
    widget->setAcceptDrops(true);
    widget->installEventFilter(this);
}

bool QXDropTarget::eventFilter(QObject *watched, QEvent *event)
{
    const QEvent::Type type = event->type();
    // Comes before the checks below, so that the outline also disappears when a drop is refused.
    if (type == QEvent::DragLeave || type == QEvent::Drop)
        outline_->hide();
    if (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop)
        return false;
    auto *const drag = static_cast<QDropEvent *>(event);
    // A move is judged by the outline alone, which spares a call of accepts_, perhaps a slow one,
    // for every movement of the mouse.
    if (type == QEvent::DragMove ? outline_->isHidden() : !accepts_(drag->mimeData()))
        return false;
    // Always copies, whatever action was proposed: after a move, the source application would delete its
    // files.
    drag->setDropAction(Qt::CopyAction);
    drag->accept();
    if (type == QEvent::DragEnter) {
        outline_->setGeometry(static_cast<QWidget *>(watched)->rect());
        outline_->raise();
        outline_->show();
    } else if (type == QEvent::Drop) {
        drop_(drag->mimeData(), drag->position().toPoint());
    }
    return true;
}
