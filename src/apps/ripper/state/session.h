#pragma once

#include "apps/ripper/state/drives.h"
#include "apps/ripper/state/metadata/fields.h"
#include "apps/ripper/state/metadata/lookup.h"
#include "apps/ripper/state/preview.h"
#include "apps/ripper/state/rip/worker.h"

// All that one main window knows and does. It follows the disc in one drive, and decides what may happen now.
class RipperSession : public QObject
{
    Q_OBJECT

public:
    // With a fixed drive it ignores the others.
    explicit RipperSession(RipperPrompts &prompts, XStr fixedDrive = {});

    ProfileSettings settings;
    ShownDisc disc{settings};
    MetadataFields fields{disc, settings};
    TrackPreview preview{disc};
    MetadataLookup lookup;
    CDRipperWorker worker;

    const XStr &fixedDrive() const { return fixedDrive_; }
    XStrList driveNames() const;   // of those that hold a disc
    std::optional<CDDADrive> drive() const;
    void selectDrive(const XStr &name);
    bool isLookingForDisc() const { return drives_.isCheckingNewDisc(); }
    QString whyNoDisc() const;
    void eject(const XStr &driveName);
    // Changes of discs wait while a rip runs and while a dialog works with the drive.
    void setInSubDialog(bool open);

    bool isRipping() const { return worker.isRipping(); }
    bool canShowOptions() const { return !isRipping() && !lookup.isRunning(); }
    bool canRip() const { return disc.trackList() && canShowOptions(); }   // and refresh, and play
    void beginRip();   // once the lookup has ended, when one runs
    // Whether the disc is going to be ripped after the lookup.
    bool isRipWanted() const { return disc.trackList() && discToRip_.lock() == disc.trackList(); }
    void cancelLookup();   // the wish to rip goes with it
    // Shows one track that covers the range, until the disc leaves or its tracks are asked for.
    void showRange(uint32_t startLBA, uint32_t endLBA);
    void showTracks();
    const CDDATrackList::Pointer &wholeDisc() const { return wholeDisc_; }
    void close();

Q_SIGNALS:
    void changed();   // the drives, the disc, or what may be done
    void newDiscShown();

private:
    void followDrives();
    void show(const CDDATrackList *found);

    RipperPrompts &prompts_;
    XStr fixedDrive_;
    WatchedDrives drives_;
    DriveList discs_;
    CDDATrackList::Pointer wholeDisc_;
    std::weak_ptr<CDDATrackList> discToRip_;
    bool inSubDialog_ = false;
    bool isClosed_ = false;
};
