#pragma once

#include "cdrip/disc/drive_list_watcher.h"

#include <QObject>

// The drive watcher as the main thread sees it.
class WatchedDrives : public QObject, private ZKTDriveListClient2
{
    Q_OBJECT

public:
    WatchedDrives();
    ~WatchedDrives() override;

    DriveList discs() const { return watcher_->currentState(); }
    bool isCheckingNewDisc() const { return watcher_->isCheckingNewDisc(); }
    bool isAccessDenied() const { return watcher_->isAccessDenied(); }
    void eject(const XStr &driveName) { watcher_->eject(driveName); }
    bool isBusy(const XStr &driveName) const { return watcher_->isDriveBusy(driveName); }   // in any window
    // The watcher sends that drive no commands. An empty name frees it.
    void setBusyDrive(const XStr &driveName);

Q_SIGNALS:
    void changed();

private:
    void setIsCheckingNewDisc(bool) override { announce(); }
    void setDriveList(const DriveList &) override { announce(); }
    bool isDriveBusy(const XStr &driveName) override;
    void announce();

    ZKTDriveListWatcher2 *watcher_;
    std::mutex mutex_;   // guards the name
    XStr busyDrive_;
};
