/*
 * Lays a translucent black child widget over a window while a modal window blocks it. The overlay
 * is an event filter on its own parent: blocking sizes, raises and shows it, unblocking hides it,
 * and a resize keeps it covering the whole area.
 */
#include "ui/toolkit/dimming.h"

#include <QEvent>
#include <QGuiApplication>
#include <QPainter>
#include <QWidget>

namespace
{

class DimmingOverlay : public QWidget
{
public:
    explicit DimmingOverlay(QWidget *window) : QWidget(window)
    {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        hide();
        window->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        const QEvent::Type type = event->type();
        if (type == QEvent::WindowBlocked || type == QEvent::Resize) {
            setGeometry(parentWidget()->rect());
            raise();
        }
        if (type == QEvent::WindowBlocked || type == QEvent::WindowUnblocked)
            setVisible(type == QEvent::WindowBlocked);
        // Only watches; the window must still handle these events itself.
        return false;
    }

    void paintEvent(QPaintEvent *) override { QPainter(this).fillRect(rect(), QColor(0, 0, 0, 90)); }
};

}   // namespace

void dimWhileBlocked(QWidget *window)
{
    // The window is the parent and so deletes the overlay.
    if (QGuiApplication::platformName().startsWith("wayland"))
        new DimmingOverlay(window);
}
