#pragma once

#include "cdrip/disc/drive_list_watcher.h"

#include <QObject>

// Passes the notifications of the drive watcher on to the main thread.
class WatchedDrives : public QObject, private ZKTDriveListClient2
{
    Q_OBJECT

public:
    WatchedDrives();
    ~WatchedDrives() override;

    DiscsByDrive discs() const { return watcher_->currentState(); }
    XStrList nodesWithOtherDiscs() const { return watcher_->nodesWithOtherDiscs(); }
    bool isCheckingNewDisc() const { return watcher_->isCheckingNewDisc(); }
    bool isAccessDenied() const { return watcher_->isAccessDenied(); }
    bool hasDrive() const { return watcher_->hasDrive(); }
    void eject(const XStr &driveName) { watcher_->eject(driveName); }
    // Returns whether any window uses the drive.
    bool isBusy(const XStr &driveName) const { return watcher_->isDriveBusy(driveName); }
    // The watcher sends no commands to the busy drive. An empty name means that no drive is busy.
    void setBusyDrive(const XStr &driveName);

Q_SIGNALS:
    void changed();

private:
    void setIsCheckingNewDisc(bool) override { postChanged(); }
    void setDriveList(const DiscsByDrive &) override { postChanged(); }
    bool isDriveBusy(const XStr &driveName) override;   // whether this window uses it
    void postChanged();

    ZKTDriveListWatcher2 *watcher_;
    std::mutex mutex_;   // protects busyDrive_
    XStr busyDrive_;
};
