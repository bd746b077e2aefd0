/*
 * Fits windows into the available area of their screen, less the frame around them. Sizes and
 * positions are those of the window without its frame, so the frame's margins are taken off the
 * screen's area before comparing. For a new window, a helper object watches until the window is
 * exposed and then has it moved.
 */
#include "ui/toolkit/screen_room.h"

#include "ui/toolkit/theme.h"

#include <QEvent>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <utility>

namespace
{

constexpr int usualTitleHeight = 40;

QMargins frameOf(const QWidget *window)
{
    const QWindow *const handle = window->windowHandle();
    const QMargins frame = handle ? handle->frameMargins() : QMargins();
    // The frame is unknown until the desktop has shown the window.
    const bool isShown = handle && handle->isExposed();
    // An empty frame counts as real only once the window is exposed. Until then, room for a title
    // bar is reserved at the top.
    return frame.isNull() && !isShown ? QMargins(0, scaled(usualTitleHeight), 0, 0) : frame;
}

class NewWindowKeeper : public QObject
{
public:
    explicit NewWindowKeeper(QWidget *window) : QObject(window) { window->installEventFilter(this); }

private:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // The widget gets the show event, but the expose event goes to its window handle, which
        // surely exists by now.
        if (event->type() == QEvent::Show && watched->isWidgetType())
            static_cast<QWidget *>(watched)->windowHandle()->installEventFilter(this);
        // The window handle gets an expose event when the desktop shows the window. Some desktops add the
        // frame later, which moves the window.
        if (event->type() == QEvent::Expose || (event->type() == QEvent::Move && wasExposed_)) {
            const auto *const window = static_cast<QWindow *>(watched);
            if (std::exchange(wasExposed_, true) || !window->frameMargins().isNull())
                watched->removeEventFilter(this);
            // Queued, so that the geometry changes only after the current event has been handled.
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
    return window->screen()->availableGeometry().marginsRemoved(frameOf(window)).size();
}

void moveOntoScreen(QWidget *window)
{
    if (!window->isVisible() || window->windowState() & (Qt::WindowMaximized | Qt::WindowFullScreen))
        return;
    const QRect room = window->screen()->availableGeometry().marginsRemoved(frameOf(window));
    QRect area(window->geometry().topLeft(), window->size().boundedTo(room.size()));
    // If the room ends at x = 1919, a window 600 wide at x = 1500 moves left to 1320. The size was
    // bounded first, so the left and top edges fit as well.
    area.moveRight(std::min(area.right(), room.right()));
    area.moveBottom(std::min(area.bottom(), room.bottom()));
    area.moveLeft(std::max(area.left(), room.left()));
    area.moveTop(std::max(area.top(), room.top()));
    if (area != window->geometry())
        window->setGeometry(area);
}

void keepNewWindowOnScreen(QWidget *window)
{
    // The window owns the keeper as its child and deletes it.
    new NewWindowKeeper(window);
}
