#include "ui/toolkit/window_placement.h"

#include "ui/toolkit/theme.h"

#include <QEvent>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <utility>

namespace
{

constexpr int TypicalTitleBarHeight = 40;
constexpr int TypicalLowerBorder = 6;

QMargins windowFrameMargins(const QWidget *window)
{
    const QWindow *const handle = window->windowHandle();
    QMargins frame = handle ? handle->frameMargins() : QMargins();
    // Some desktops widen the lower border when a window becomes resizable, which is not reported.
    if (!frame.isNull())
        frame.setBottom(std::max(frame.bottom(), scaled(TypicalLowerBorder)));
    // The frame is unknown until the desktop has shown the window.
    const bool isShown = handle && handle->isExposed();
    return frame.isNull() && !isShown ? QMargins(0, scaled(TypicalTitleBarHeight), 0, 0) : frame;
}

class NewWindowMover : public QObject
{
public:
    explicit NewWindowMover(QWidget *window) : QObject(window) { window->installEventFilter(this); }

private:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (watched->isWidgetType()) {
            if (event->type() == QEvent::Show) {
                watched->removeEventFilter(this);
                static_cast<QWidget *>(watched)->windowHandle()->installEventFilter(this);
            }
            return false;
        }
        // The window handle gets an expose event when the desktop shows the window. Some desktops add the
        // frame later, which moves the window. Any later move is the user's.
        if (event->type() == QEvent::Expose || (event->type() == QEvent::Move && wasExposed_)) {
            const auto *const window = static_cast<QWindow *>(watched);
            if (std::exchange(wasExposed_, true) || !window->frameMargins().isNull())
                watched->removeEventFilter(this);
            QMetaObject::invokeMethod(
                this, [this] { moveOntoScreen(static_cast<QWidget *>(parent())); }, Qt::QueuedConnection);
        }
        return false;
    }

    bool wasExposed_ = false;
};

}   // namespace

QSize largestWindowSize(const QWidget *window)
{
    return window->screen()->availableGeometry().marginsRemoved(windowFrameMargins(window)).size();
}

void moveOntoScreen(QWidget *window)
{
    if (!window->isVisible() || window->windowState() & (Qt::WindowMaximized | Qt::WindowFullScreen))
        return;
    const QRect available = window->screen()->availableGeometry().marginsRemoved(windowFrameMargins(window));
    QRect area(window->geometry().topLeft(), window->size().boundedTo(available.size()));
    area.moveRight(std::min(area.right(), available.right()));
    area.moveBottom(std::min(area.bottom(), available.bottom()));
    area.moveLeft(std::max(area.left(), available.left()));
    area.moveTop(std::max(area.top(), available.top()));
    if (area != window->geometry())
        window->setGeometry(area);
}

void keepNewWindowOnScreen(QWidget *window)
{
    new NewWindowMover(window);
}
