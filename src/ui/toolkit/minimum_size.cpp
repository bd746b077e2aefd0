#include "ui/toolkit/minimum_size.h"

#include <QEvent>
#include <QLayout>
#include <QScreen>
#include <QWidget>

namespace
{

class MinimumSizeKeeper : public QObject
{
public:
    MinimumSizeKeeper(QWidget *content, std::function<QSize()> least)
        : QObject(content), content_(content), least_(std::move(least))
    {
        content->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::LayoutRequest)
            update();
        // Later, since a size that is set during a resize is overwritten by it.
        else if (event->type() == QEvent::Resize)
            QMetaObject::invokeMethod(this, &MinimumSizeKeeper::update, Qt::QueuedConnection);
        return false;
    }

    void update()
    {
        const QLayout *const layout = content_->layout();
        QSize size = layout->totalMinimumSize().expandedTo(least_ ? least_() : QSize());
        if (content_->isVisible() && layout->hasHeightForWidth()) {
            const int wrapped = layout->totalMinimumHeightForWidth(std::max(content_->width(), size.width()));
            const int room =
                content_->screen()->availableSize().height() * 9 / 10;   // with the window's frame
            size.setHeight(std::max(size.height(), std::min(wrapped, room)));
        }
        content_->setMinimumSize(size);
    }

    QWidget *content_;
    std::function<QSize()> least_;
};

}   // namespace

void keepMinimumSize(QWidget *content, std::function<QSize()> least)
{
    new MinimumSizeKeeper(content, std::move(least));
}
