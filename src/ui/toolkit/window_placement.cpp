/*
 * Fits windows into the part of the screen that the desktop leaves free, less the frame around
 * them. Since a widget's geometry excludes its frame, the frame margins are taken off that area
 * first, and are estimated until the desktop reports them. For a new window, an event filter waits
 * on the widget until it is shown, then on its native window until the frame is known, and queues
 * the move.
 */
#include "ui/toolkit/window_placement.h"

#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <algorithm>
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
    // Once the window is exposed, a null frame is taken at its word: the window has none.
    return frame.isNull() && !isShown ? QMargins(0, scaled(TypicalTitleBarHeight), 0, 0) : frame;
}

void moveOffOtherDialogs(QWidget *dialog)
{
    // The distance is the sum of both directions. With unscaled lengths the limit is 20, so a
    // dialog 12 to the right and 7 below counts as hidden, but one 12 and 9 away doesn't.
    const auto isHidden = [dialog](const QWidget *other) {
        const QPoint distance = other->pos() - dialog->pos();
        return other->isVisible() && qobject_cast<const QDialog *>(other) &&
               other->parentWidget() != dialog->parentWidget() && other != dialog->parentWidget() &&
               distance.manhattanLength() < scaled(TypicalTitleBarHeight) / 2;
    };
    const QWidgetList windows = QApplication::topLevelWidgets();
    // The new position may hide yet another dialog, so the search starts again. The limit ends it
    // if the positions go round in a circle.
    for (qsizetype attempt = 0; attempt < windows.size(); ++attempt) {
        const auto hidden = std::ranges::find_if(windows, isHidden);
        if (hidden == windows.end())
            return;
        dialog->move(positionBeside(*hidden, dialog->size()));
    }
}

class NewWindowMover : public QObject
{
public:
    // As a child of the window, this object is deleted with it, which also cancels a queued call.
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
            // The first expose event without a frame keeps the filter for one more event. That one
            // removes it, with or without a frame.
            if (std::exchange(wasExposed_, true) || !window->frameMargins().isNull())
                watched->removeEventFilter(this);
            QMetaObject::invokeMethod(
                this,
                [this] {
                    auto *const window = static_cast<QWidget *>(parent());
                    if (qobject_cast<QDialog *>(window))
                        moveOffOtherDialogs(window);
                    moveOntoScreen(window);
                },
                Qt::QueuedConnection);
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
    // The size already fits, so the later moves to the right and down can't push the far edges out
    // again. On a width of 1000, a window of 300 at 900 goes to 700.
    area.moveRight(std::min(area.right(), available.right()));
    area.moveBottom(std::min(area.bottom(), available.bottom()));
    area.moveLeft(std::max(area.left(), available.left()));
    area.moveTop(std::max(area.top(), available.top()));
    if (area != window->geometry())
        window->setGeometry(area);
}

QPoint positionBeside(const QWidget *other, const QSize &size)
{
    const QPoint edge = other->screen()->availableGeometry().topLeft();
    const QPoint next = other->pos() + QPoint(scaled(40), scaled(40)) - edge;
    const QSize room = largestWindowSize(other) - size;
    // With a width of 1000 and a size of 600, the room is 400: a distance of 420 starts again at
    // 0. So does any distance if the room is negative.
    const auto fit = [](int distance, int most) { return distance < 0 || distance > most ? 0 : distance; };
    return edge + QPoint(fit(next.x(), room.width()), fit(next.y(), room.height()));
}

void keepNewWindowOnScreen(QWidget *window)
{
    new NewWindowMover(window);
}
