#pragma once

#include <QApplication>

#include <unistd.h>

// Ends the process as soon as its first window has been painted.
class ExitAfterFirstPaint : public QObject
{
public:
    ExitAfterFirstPaint() { qApp->installEventFilter(this); }

    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Paint)
            QMetaObject::invokeMethod(
                this, [] { _exit(0); }, Qt::QueuedConnection);
        return false;
    }
};
