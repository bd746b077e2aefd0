/*
 * Listens to the shared drive watcher from construction to destruction, and turns its
 * notifications into a queued changed() signal.
 */
#include "apps/ripper/state/drives.h"

WatchedDrives::WatchedDrives() : watcher_(ZKTDriveListWatcher2::sharedInstance())
{
    watcher_->addClient(this);
    // The signal is queued, so whoever creates the object can still connect to it and gets the
    // first state too.
    postChanged();
}

WatchedDrives::~WatchedDrives()
{
    watcher_->removeClient(this);
}

void WatchedDrives::postChanged()
{
    QMetaObject::invokeMethod(this, &WatchedDrives::changed, Qt::QueuedConnection);
}

void WatchedDrives::setBusyDrive(const XStr &driveName)
{
    const std::lock_guard lock(mutex_);
    busyDrive_ = driveName;
}

bool WatchedDrives::isDriveBusy(const XStr &driveName)
{
    const std::lock_guard lock(mutex_);
    return busyDrive_ == driveName;
}
