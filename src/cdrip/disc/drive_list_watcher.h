#pragma once

#include "cdrip/disc/track_list.h"
#include "core/threads/threads.h"

#include <list>

// The disc in each drive that holds one, by the drive's name. These models are the watcher's: a window works
// on a copyForMetaOps.
using DriveList = std::map<XStr, std::shared_ptr<const CDDATrackList>>;

// Everything is called on the watcher's thread under its lock, so a client must not wait for another thread
// there: a window posts the news to itself.
class ZKTDriveListClient2
{
public:
    virtual ~ZKTDriveListClient2() = default;
    virtual void setIsCheckingNewDisc(bool) {}
    virtual void driveAppeared(const CDDADrive &) {}   // before setDriveList
    virtual void setDriveList(const DriveList &) {}
    // A busy drive gets no commands, and keeps its model until it is free again.
    virtual bool isDriveBusy(const XStr &) { return false; }
};

// Asks the drives every second for discs that come and go, and builds their models.
class ZKTDriveListWatcher2
{
public:
    static ZKTDriveListWatcher2 *sharedInstance();   // made when there is none
    static void shutdown();                          // ends it; it must have no clients left

    ZKTDriveListWatcher2();   // starts watching; the first scan is always told
    ~ZKTDriveListWatcher2();

    void addClient(ZKTDriveListClient2 *client);
    void removeClient(ZKTDriveListClient2 *client);   // once this returns, no call reaches it

    DriveList currentState() const;
    bool isDriveBusy(const XStr &driveName) const;
    bool isCheckingNewDisc() const { return checking_; }
    // There is a drive that the user may not open: they need to join the group "cdrom". A change of this is
    // told with setDriveList.
    bool isAccessDenied() const { return accessDenied_; }

    void eject(const XStr &driveName);   // does not wait

private:
    struct Node;

    void watch();
    bool scan(Node &node);   // false when the user may not open it
    void readDisc(Node &node);
    void setChecking(bool checking);
    void publish(const CDDADrive *appeared);

    std::vector<Node> nodes_;   // the watcher thread's
    std::atomic<bool> checking_ = false;
    std::atomic<bool> accessDenied_ = false;
    KL::waitable wake_;

    mutable XMutex mutex_;   // guards what follows
    DriveList discs_;
    std::vector<ZKTDriveListClient2 *> clients_;
    std::list<XThread> ejecting_;

    KL::thread thread_{"Optical Disc Drive List Watcher", KL::thread::Abortable};
};
