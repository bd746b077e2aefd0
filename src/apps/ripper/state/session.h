#pragma once

#include "apps/ripper/state/drives.h"
#include "apps/ripper/state/metadata/fields.h"
#include "apps/ripper/state/metadata/lookup.h"
#include "apps/ripper/state/preview.h"
#include "apps/ripper/state/rip/worker.h"

// The data and the commands of one main window. The session follows the disc in one drive, and determines
// which commands are available.
class RipperSession : public QObject
{
    Q_OBJECT

public:
    // If a drive is given, all others are ignored.
    explicit RipperSession(RipperPrompts &prompts, XStr fixedDrive = {});

    ProfileSettings settings;
    ShownDisc disc{settings};
    MetadataFields fields{disc, settings};
    TrackPreview preview{disc};
    MetadataLookup lookup;
    CDRipperWorker worker;

    const XStr &fixedDrive() const { return fixedDrive_; }
    XStrList driveNames() const;   // the drives that contain a disc
    std::optional<CDDADrive> drive() const;
    std::optional<CDDADrive> driveForOptions() const;   // without a disc, the one that the window has used
    // The drive of the shown disc, or else one with a disc that is no audio CD. Empty if there is neither.
    XStr driveToEject() const;
    void selectDrive(const XStr &name);
    // Shows the disc in this drive ("sr0") as soon as it has been read.
    void awaitDisc(const std::string &node);
    bool usesDrive(const std::string &node) const;   // its disc is shown or awaited, or was shown last
    // Whether the window has no disc, and waits for none in a certain drive.
    bool isFree() const { return !wholeDisc_ && !isAwaitingDisc() && fixedDrive_.IsEmpty(); }
    void refreshDiscs();   // call it when another window may have closed
    bool isLookingForDisc() const { return drives_.isCheckingNewDisc(); }
    QString noDiscMessage() const;
    QString shownDiscName() const;   // "Album, disc 2 (sr0)"
    void eject(const XStr &driveName);
    // While a rip is running or a dialog uses the drive, changes of the disc are not processed.
    void setInSubDialog(bool open);

    bool isRipping() const { return worker.isRipping(); }
    // Whether the disc and its metadata must stay as they are. A rip that is pending also needs the folder.
    bool isLocked() const { return isRipping() || isRipPending(); }
    bool canShowOptions() const { return !isLocked() && !lookup.isFindingTitles(); }
    // The same condition applies to reviewing the metadata.
    bool canRip() const { return disc.trackList() && canShowOptions(); }
    bool canLookUp() const { return canRip() && !disc.trackList()->ripAsOne(); }   // only for whole discs
    // Whether gaps, indexes and codes are still being read. Until then, the disc can't be played.
    bool isReadingDisc() const { return wholeDisc_ && !wholeDisc_->isTechnicalComplete(); }
    // The same condition applies to ripping a range, which would never get a cover that is still missing.
    bool canPlay() const { return canRip() && !isReadingDisc() && !lookup.isRunning(); }
    // Whether something that a rip needs is still being read or looked up.
    bool isPreparing() const
    {
        return lookup.isRunning() || isReadingDisc() || isAskingCorrivex_ || isReadingCover_;
    }
    bool isReadingCover() const { return isReadingCover_; }   // one that the user has chosen
    void setReadingCover(bool isReading);
    // While the disc is being prepared, the rip is pending. It starts afterwards, unless there are no titles.
    // Nothing can be typed until then, since the rip would start in the middle of a word.
    void beginRip();
    bool isRipPending() const { return disc.trackList() && pendingRip_.disc.lock() == disc.trackList(); }
    bool hasRipWaited() const { return hasWaited_; }   // the user may do something else since then
    void cancelLookup();   // also cancels a pending rip, unless only the cover is missing
    // Shows the range as a single track until the disc is removed or showTracks is called.
    void showRange(uint32_t startLBA, uint32_t endLBA);
    void showTracks();
    const CDDATrackList::Pointer &wholeDisc() const { return wholeDisc_; }
    void addRecoveredFiles(const struct RecoveredRips &rips);   // if they are of this disc
    void close(const std::function<void(const CDDATrackList &)> &storeMessages = {});   // as the worker

Q_SIGNALS:
    void changed();   // the drives, the disc or the available commands have changed
    void offsetConfigured(const CDDADrive &drive, int32_t offset);   // of a new drive

private:
    struct PendingRip {
        std::weak_ptr<CDDATrackList> disc;
        std::shared_ptr<void> request;
    };
    using FoundDisc = DiscsByDrive::const_iterator;   // the end of discs_ if there is none

    QString lastRipMessage() const;
    QString describeLastRip() const;
    bool isAwaitingDisc() const { return chosenDrive_.IsEmpty() && !awaitedNode_.empty(); }
    FoundDisc chooseDisc();
    void updateChosenDrive();
    FoundDisc findOwnDisc() const;
    FoundDisc findSharedDisc() const;
    FoundDisc findChosenDisc() const;
    FoundDisc findShownDisc() const;
    bool isChosenElsewhere(const XStr &driveName) const;
    bool isUnused(const XStr &driveName) const;
    void show(const CDDATrackList *found);
    void askCorrivex();
    void startRip();
    void startPendingRip();
    std::pair<NTag, NTag> rangeEdits() const;
    void leaveRange();

    RipperPrompts &prompts_;
    XStr fixedDrive_;
    WatchedDrives drives_;
    DiscsByDrive discs_;
    XStr chosenDrive_;          // the window returns to it when it has a disc again
    bool isWorkedOn_ = false;   // the user has edited, chosen or ripped the disc in this window
    std::string awaitedNode_;   // the drive to choose when it has a disc, if none is chosen before
    CDDATrackList::Pointer wholeDisc_;
    CDDATrackList::Pointer removedDisc_;   // the one that was shown before
    QString lastRip_;                      // what it has left, as a text
    PendingRip pendingRip_;
    bool hasWaited_ = false;   // the last rip was pending first
    bool isAskingCorrivex_ = false;
    bool isReadingCover_ = false;
    bool inSubDialog_ = false;
    bool isClosed_ = false;
};
