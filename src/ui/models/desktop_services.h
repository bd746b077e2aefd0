#pragma once

#include "core/text/text.h"
#include "platform/power.h"

#include <QObject>

#include <functional>
#include <memory>

// Services of the desktop. Call them on the main thread; they work in the background and never block it.

void postNotification(const QString &title, const QString &text);
// Calls `done` with whether the desktop accepted the request, unless the receiver has been destroyed by then.
void requestPowerAction(PowerAction action, QObject *receiver, std::function<void(bool)> done);
void openDocument(const XStr &location, QObject *receiver = nullptr, std::function<void(bool)> done = {});
void showInFileManager(const XStr &path);

// Keeps the machine from going to sleep and from being shut down until it is cleared or destroyed.
class ZKTPreventSleep
{
public:
    ZKTPreventSleep();
    void clear() { inhibitor_.reset(); }

private:
    std::shared_ptr<SleepInhibitor> inhibitor_;
};

// A progress bar on the application's icon. Only the newest instance has an effect; destroying it removes the
// bar.
class KLDockProgress
{
public:
    KLDockProgress();
    ~KLDockProgress() { invalidate(); }
    KLDockProgress(const KLDockProgress &) = delete;
    KLDockProgress &operator=(const KLDockProgress &) = delete;

    void showProgress(double fraction, bool paused = false);
    void hideProgress();
    void invalidate();
};
