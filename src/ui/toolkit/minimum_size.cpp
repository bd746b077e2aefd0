#include "ui/toolkit/minimum_size.h"

#include "ui/toolkit/window_placement.h"

#include <QEvent>
#include <QLayout>
#include <QWidget>

namespace
{

class MinimumSizeUpdater : public QObject
{
public:
    MinimumSizeUpdater(QWidget *content, std::function<QSize()> minimum)
        : QObject(content), content_(content), minimum_(std::move(minimum))
    {
        content->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::LayoutRequest)
            update();
        // Updates later, since the resize in progress would overwrite the new size.
        else if (event->type() == QEvent::Resize)
            QMetaObject::invokeMethod(this, &MinimumSizeUpdater::update, Qt::QueuedConnection);
        return false;
    }

    void update()
    {
        const QLayout *const layout = content_->layout();
        QSize size = layout->totalMinimumSize().expandedTo(minimum_ ? minimum_() : QSize());
        if (content_->isVisible() && layout->hasHeightForWidth()) {
            const int wrapped = layout->totalMinimumHeightForWidth(std::max(content_->width(), size.width()));
            size.setHeight(std::max(size.height(), wrapped));
        }
        // The minimum is limited to the screen. The layout then shrinks the largest parts, and the footer
        // stays visible.
        const QWidget *const window = content_->window();
        // The offset is the height of a menu bar. It can't be calculated from the sizes of window and
        // content, which don't match during a resize.
        const QPoint offset = content_->mapTo(window, QPoint());
        const QSize before = content_->size();
        content_->setMinimumSize(size.boundedTo(largestWindowSize(window) - QSize(offset.x(), offset.y())));
        if (content_->minimumSize().boundedTo(before) != content_->minimumSize())
            QMetaObject::invokeMethod(
                this, [this] { moveOntoScreen(content_->window()); }, Qt::QueuedConnection);
    }

    QWidget *content_;
    std::function<QSize()> minimum_;
};

}   // namespace

void enforceMinimumSize(QWidget *content, std::function<QSize()> minimum)
{
    new MinimumSizeUpdater(content, std::move(minimum));
}
