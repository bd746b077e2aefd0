/*
 * Polls the optical drives on one thread, reads discs on a separate thread per drive and passes
 * the results to registered clients. A poll that notices a change grants the node some read
 * attempts and hands it to its reader, which publishes a track list and hands the node back.
 * Publishing rebuilds the shared state from all nodes and calls the clients under one lock.
 */
#include "cdrip/disc/drive_list_watcher.h"

#include "core/app_log.h"
#include "core/threads/waits.h"
#include "platform/optical_drive.h"

#include <algorithm>

namespace
{

constexpr double PollSeconds = 1;
// A drive may report a disc before it can read it.
constexpr int ReadAttempts = 3;

struct SharedWatcher {
    std::mutex Mutex;   // guards the members below
    std::unique_ptr<ZKTDriveListWatcher2> Instance;
};

SharedWatcher &Shared()
{
    static SharedWatcher shared;
    return shared;
}

}   // namespace

// While IsBeingRead is set, only the node's own thread uses the members, otherwise only the watcher's thread.
// Disc and HasOtherDisc are changed under the watcher's lock, because both threads publish those of all
// nodes.
struct ZKTDriveListWatcher2::Node {
    explicit Node(std::string name) : Name(std::move(name)) {}

    const std::string Name;
    bool HasDrive = false;
    XStr DriveName;   // known since its first audio disc
    std::shared_ptr<const CDDATrackList> Disc;
    bool HasOtherDisc = false;   // a disc that is no audio CD
    bool HadDisc = false;
    int AttemptsLeft = 0;   // to read the disc
    // Set before the reader starts and cleared as its last step, so the watcher then sees
    // everything the reader wrote.
    std::atomic<bool> IsBeingRead = false;
    // A drive can take half a minute to answer, which must not delay the others.
    KL::thread Reader{"Optical Disc Reader", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};

ZKTDriveListWatcher2 *ZKTDriveListWatcher2::sharedInstance()
{
    SharedWatcher &shared = Shared();
    const std::lock_guard lock(shared.Mutex);
    if (!shared.Instance)
        shared.Instance = std::make_unique<ZKTDriveListWatcher2>();
    return shared.Instance.get();
}

void ZKTDriveListWatcher2::shutdown()
{
    const std::lock_guard lock(Shared().Mutex);
    Shared().Instance.reset();
}

ZKTDriveListWatcher2::ZKTDriveListWatcher2()
{
    // The list is complete before the thread starts and keeps its nodes until the destructor, so
    // threads can walk it and hold references without a lock.
    for (std::string &name : ListOpticalDriveNodes())
        nodes_.emplace_back(std::move(name));
    thread_.start([this] { watch(); });
}

ZKTDriveListWatcher2::~ZKTDriveListWatcher2()
{
    // The watcher thread has to end first, since it could start another reader. All readers are
    // told to stop before one is joined, so they wind down in parallel.
    thread_.abortAndJoin();
    for (Node &node : nodes_)
        node.Reader.abort();
    for (Node &node : nodes_)   // each reader publishes the discs of all nodes
        node.Reader.join();
    nodes_.clear();
    ejecting_.clear();
}

void ZKTDriveListWatcher2::addClient(ZKTDriveListClient2 *client)
{
    const XMutexLock lock(mutex_);
    clients_.push_back(client);
}

void ZKTDriveListWatcher2::removeClient(ZKTDriveListClient2 *client)
{
    const XMutexLock lock(mutex_);
    std::erase(clients_, client);
}

DiscsByDrive ZKTDriveListWatcher2::currentState() const
{
    const XMutexLock lock(mutex_);
    return discs_;
}

XStrList ZKTDriveListWatcher2::nodesWithOtherDiscs() const
{
    const XMutexLock lock(mutex_);
    return nodesWithOtherDiscs_;
}

bool ZKTDriveListWatcher2::isDriveBusy(const XStr &driveName) const
{
    const XMutexLock lock(mutex_);
    return std::ranges::any_of(clients_,
                               [&](ZKTDriveListClient2 *client) { return client->isDriveBusy(driveName); });
}

void ZKTDriveListWatcher2::eject(const XStr &driveName, const std::shared_ptr<const CDDATrackList> &disc)
{
    AppLogWriteF(L"Ejecting disc: %s\n", driveName);
    const XMutexLock lock(mutex_);
    std::erase_if(ejecting_, [](const XThread &thread) { return thread.IsFinished(); });
    // The thread shares ownership of the disc, so the presence check works even if the watcher
    // replaces the list meanwhile.
    ejecting_.emplace_back().Start([this, driveName, disc](XEvent &) {
        if (disc && !disc->isStillPresent())
            return AppLogWriteF(L"Not ejected, since the disc was removed: %s\n", driveName);
        AppLogWriteF(L"EJECTING: %s\n", driveName);
        if (!EjectOpticalDrive(CDDADrive(driveName).node()))
            AppLogWriteF(L"Could not eject: %s\n", driveName);
        wake_.set();
    });
}

void ZKTDriveListWatcher2::watch()
{
    for (bool mustNotify = true;; mustNotify = false) {
        // Reset before polling, so that an eject finishing during the scan still ends the wait
        // below at once.
        wake_.reset();
        bool denied = false;
        // A node being read is skipped and counts as not denied. The |= evaluates its right side
        // in any case, so a denied drive doesn't keep the others from being polled.
        for (Node &node : nodes_)
            denied |= !node.IsBeingRead && !poll(node);
        if (accessDenied_.exchange(denied) != denied) {
            if (denied)
                AppLogWrite("A drive can't be opened: the user has to be in the group cdrom.\n");
            mustNotify = true;
        }
        const bool hasDrive = std::ranges::any_of(nodes_, &Node::HasDrive);
        mustNotify |= hasDrive_.exchange(hasDrive) != hasDrive;
        if (mustNotify)
            publish(nullptr);
        KL::waitFor(wake_, PollSeconds);   // throws user_abort when the watcher is deleted
    }
}

bool ZKTDriveListWatcher2::poll(Node &node)
{
    if (!node.DriveName.IsEmpty() && isDriveBusy(node.DriveName)) {
        // Refilled while the drive is busy, so the first poll afterwards checks the disc again.
        node.AttemptsLeft = ReadAttempts;
        return true;
    }
    const OpticalDrive device(node.Name);
    node.HasDrive = device.IsOpen() || device.WasAccessDenied();
    const bool hasDisc = device.HasDisc();
    // A removal also grants attempts, because the reader is what clears the old track list. The
    // media change catches a disc swapped between two polls that both find one.
    if (device.TakeMediaChange() || hasDisc != node.HadDisc)
        node.AttemptsLeft = ReadAttempts;
    node.HadDisc = hasDisc;
    // A disc counts as other only when its attempts are used up: a data disc goes from 3 to 2, 1
    // and 0, then the next poll sets the flag. New attempts clear it.
    if (const bool hasOtherDisc = hasDisc && !node.Disc && node.AttemptsLeft == 0;
        node.HasOtherDisc != hasOtherDisc) {
        const XMutexLock lock(mutex_);
        node.HasOtherDisc = hasOtherDisc;
        publish(nullptr);
    }
    if (node.AttemptsLeft > 0)
        startReading(node);
    return !device.WasAccessDenied();
}

void ZKTDriveListWatcher2::startReading(Node &node)
{
    node.IsBeingRead = true;
    node.Reader.start([this, &node] {
        RunGuarded([&] { readDisc(node); });
        node.AttemptsLeft = node.Disc || !node.HadDisc ? 0 : node.AttemptsLeft - 1;
        node.IsBeingRead = false;
    });
}

void ZKTDriveListWatcher2::readDisc(Node &node)
{
    if (node.Disc && node.Disc->isStillPresent())
        return;
    if (node.Disc)
        setDisc(node, nullptr);
    const std::optional<CDDADrive> drive = node.HadDisc ? CDDA::driveAtNode(node.Name) : std::nullopt;
    if (!drive)
        return;
    node.DriveName = drive->name();
    if (isDriveBusy(node.DriveName))
        return;
    setChecking(true);
    const CDDATrackList::Pointer disc = CDDATrackList::initWithDrive(*drive);
    setDisc(node, disc, disc ? &*drive : nullptr);
    setChecking(false);
    if (!disc)
        return;
    // The first list is already shared with clients, so the technical data goes into a copy that
    // replaces it. If the disc is gone by then, null is published.
    const CDDATrackList::Pointer complete = disc->copyForMetaOps();
    complete->fillTrackTechnical();
    setDisc(node, complete->isStillPresent() ? complete : nullptr);
}

void ZKTDriveListWatcher2::setDisc(Node &node, CDDATrackList::Pointer disc, const CDDADrive *appeared)
{
    const XMutexLock lock(mutex_);
    node.Disc = std::move(disc);
    publish(appeared);
}

void ZKTDriveListWatcher2::setChecking(bool checking)
{
    const XMutexLock lock(mutex_);
    // Several drives can be read at once: with two, the first to finish leaves 1, and clients are
    // still told true.
    checkedDrives_ += checking ? 1 : -1;
    for (ZKTDriveListClient2 *client : std::vector(clients_))
        client->setIsCheckingNewDisc(isCheckingNewDisc());
}

void ZKTDriveListWatcher2::publish(const CDDADrive *appeared)
{
    // Callers such as setDisc already hold this lock, so XMutex must let a thread lock it again.
    const XMutexLock lock(mutex_);
    discs_.clear();
    nodesWithOtherDiscs_.Clear();
    for (const Node &node : nodes_) {
        if (node.Disc)
            discs_[node.Disc->driveName()] = node.Disc;
        if (node.HasOtherDisc)
            nodesWithOtherDiscs_.Add(XStr::FromUTF8(node.Name));
    }
    // The loop uses a copy, so a callback may add or remove clients without invalidating it.
    for (ZKTDriveListClient2 *client : std::vector(clients_)) {
        if (appeared)
            client->driveAppeared(*appeared);
        client->setDriveList(discs_);
    }
}
