#pragma once

#include "cdrip/disc/track_list.h"
#include "core/threads/threads.h"

#include <list>

// The inserted discs by the names of their drives. The track lists belong to the watcher, so windows work on
// copies (CDDATrackList::copyForMetaOps).
using DiscsByDrive = std::map<XStr, std::shared_ptr<const CDDATrackList>>;

// Receives changes of the drives. All functions are called on threads of the watcher while its lock is held,
// so they must not wait for another thread. A window posts the change to its own thread.
class ZKTDriveListClient2
{
public:
    virtual ~ZKTDriveListClient2() = default;
    virtual void setIsCheckingNewDisc(bool) {}
    virtual void driveAppeared(const CDDADrive &) {}   // before setDriveList
    virtual void setDriveList(const DiscsByDrive &) {}
    // The watcher sends no commands to a busy drive, and keeps the track list of its disc until then.
    virtual bool isDriveBusy(const XStr &) { return false; }
};

// Checks every second whether discs were inserted or removed, and builds the track lists of new discs. Each
// list is replaced by one with the technical data of the tracks as soon as that was read, which takes longer
// (CDDATrackList::isTechnicalComplete).
class ZKTDriveListWatcher2
{
public:
    static ZKTDriveListWatcher2 *sharedInstance();   // created on first use
    static void shutdown();                          // deletes it; all clients must have been removed

    ZKTDriveListWatcher2();   // starts watching; the first scan always calls setDriveList
    ~ZKTDriveListWatcher2();

    void addClient(ZKTDriveListClient2 *client);
    void removeClient(ZKTDriveListClient2 *client);   // after this returns, the client is not called any more

    DiscsByDrive currentState() const;
    // The device nodes of drives whose disc has no audio tracks, or can't be read. The watcher calls
    // setDriveList when this changes.
    XStrList nodesWithOtherDiscs() const;
    bool isDriveBusy(const XStr &driveName) const;
    bool isCheckingNewDisc() const { return checkedDrives_ > 0; }
    // True when the user may not open one of the drives, and has to join the group "cdrom". The watcher calls
    // setDriveList when this changes.
    bool isAccessDenied() const { return accessDenied_; }
    bool hasDrive() const { return hasDrive_; }   // even without a disc; announced in the same way

    // Returns at once. If a disc is given, any other one stays in the drive.
    void eject(const XStr &driveName, const std::shared_ptr<const CDDATrackList> &disc = nullptr);

private:
    struct Node;

    void watch();
    bool poll(Node &node);   // returns false when the user may not open the drive
    void startReading(Node &node);
    void readDisc(Node &node);
    void setDisc(Node &node, CDDATrackList::Pointer disc, const CDDADrive *appeared = nullptr);
    void setChecking(bool checking);
    void publish(const CDDADrive *appeared);

    std::list<Node> nodes_;
    std::atomic<int> checkedDrives_ = 0;   // in which a new disc is being read
    std::atomic<bool> accessDenied_ = false;
    std::atomic<bool> hasDrive_ = true;   // until the first scan has ended
    KL::waitable wake_;

    mutable XMutex mutex_;   // guards the members below
    DiscsByDrive discs_;
    XStrList nodesWithOtherDiscs_;
    std::vector<ZKTDriveListClient2 *> clients_;
    std::list<XThread> ejecting_;

    KL::thread thread_{"Optical Disc Drive List Watcher", KL::thread::Abortable};
};
