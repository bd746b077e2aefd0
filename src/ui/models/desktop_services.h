#pragma once

#include "core/text/text.h"
#include "platform/power.h"

#include <QObject>

#include <functional>
#include <memory>

// The services of the desktop, called from the main thread, which never waits for them.

void postNotification(const QString &title, const QString &text);
// Each calls back with whether the desktop did it, unless the receiver is gone by then.
void requestPowerAction(PowerAction action, QObject *receiver, std::function<void(bool)> done);
void openDocument(const XStr &location, QObject *receiver = nullptr, std::function<void(bool)> done = {});
void showInFileManager(const XStr &path);

// Keeps the machine from going to sleep while it lives.
class ZKTPreventSleep
{
public:
    ZKTPreventSleep();
    void clear() { inhibitor_.reset(); }

private:
    std::shared_ptr<SleepInhibitor> inhibitor_;
};

// A progress bar on the application's icon. Only the newest instance is heard; its end removes the bar.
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
