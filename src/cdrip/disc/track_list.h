#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/drive/drives.h"
#include "cdrip/rip_status.h"
#include "engine/queries/media_file_info.h"
#include "metadata/lookup.h"

#include <memory>

// A track as the window shows it. What is not in its record belongs to the main thread.
class CDDATrack
{
public:
    STCDTrack theTrack;
    bool checked = false;

    int32_t number() const { return theTrack.TrackNumber; }
    bool isAudio() const { return theTrack.TrackType == STCDTrack::Audio; }
    uint32_t startLBA() const { return theTrack.StartLBAAddress; }
    uint32_t endLBA() const { return theTrack.EndLBAAddress; }
    uint32_t frames() const { return theTrack.Frames(); }
    int64_t rawSize() const { return int64_t{frames()} * CDBytesPerFrame; }

    // A field of the tags on one line, several values parted by "; ".
    XStr field(std::wstring_view name) const;
    XStr crc() const { return field(L"_CRC"); }
    XStr ISRC() const { return field(L"ISRC"); }
    XStr cdgap() const { return field(L"_cdgap"); }
    XStr cdindex() const { return field(L"_cdindex"); }
    XStr trackTechnical() const { return field(L"_TrackTechnical"); }

    bool refreshRipState() { return theTrack.StatusChanged.exchange(false); }   // whether to draw it again
    bool ripInaccurate() const;
    bool ripInsecure() const;
    bool ripMismatch() const;   // with the rip before
};

enum class CVStatus { Unknown, InDatabase, NotInDatabase };

// The disc model. One thread at a time uses it; only its track records are shared with a rip or a preview.
class CDDATrackList
{
public:
    using Pointer = std::shared_ptr<CDDATrackList>;

    // These four use the drive or the network: not for the main thread. An abort ends them with user_abort.
    static Pointer initWithDrive(const CDDADrive &drive);   // null when it holds no readable audio disc
    void fillTrackTechnical();                              // codes, pre-emphasis, gaps and indexes
    bool isStillPresent() const;
    void checkIfInCV();

    // All audio tracks are checked, and have default titles.
    CDDATrackList(CDDADrive drive, const STMetaCDTOCs &tocs, bool withHiddenTrack = false);
    // One checked track over the range, with the metadata of the first.
    Pointer initRipAsOne(uint32_t startLBA, uint32_t endLBA) const;
    Pointer copyForMetaOps() const;   // independent of this one; without the state of a rip

    const CDDADrive &drive() const { return drive_; }
    const XStr &driveName() const { return drive_.name(); }
    const STMetaCDTOCs &metaCDTOCs() const { return tocs_; }
    bool isSameDisc(const CDDATrackList &other) const;
    bool ripAsOne() const { return ripAsOne_; }
    uint32_t lbaMin() const;   // of the audio tracks
    uint32_t lbaMax() const;

    const std::vector<std::unique_ptr<CDDATrack>> &tracks() const { return tracks_; }   // in disc order
    std::vector<STCDTrack *> trackRecords() const;
    void setTrackChecked(size_t index, bool checked);   // never a data track

    std::atomic<CVStatus> CVDiscStatus = CVStatus::Unknown;
    std::vector<STErrorInfo> statusErrors;   // of the last rip
    std::vector<STErrorInfo> statusInfos;

    int32_t trackNumberOffset = 0;
    XStr metaSource;
    STIntelMetas intelMetas;

    DiscRecord discRecord() const;
    DiscMetadata metadata() const;
    DiscMetadata takeMetadata();   // without copying each track's cover; the tracks are left without tags
    // Does nothing unless the number of tracks agrees. What was measured on this disc or by a rip stays.
    void setMetadata(DiscMetadata metadata);
    void copyMetaFrom(const CDDATrackList &other) { setMetadata(other.metadata()); }
    bool isThisCDCompilation() const;
    bool isMetaBlank() const;
    bool shouldAutoGetMeta() const;
    void onMetaUserEdited();
    void clearMeta();
    bool saveMeta() const;   // into the cache; a range saves nothing
    // Completes "Title", "Track", "Profile" (removed for an empty name) and "Compilation". True on a change.
    bool updateMetaReadyForRipProfile(const XStr &profileName);
    void stampCustomMetaWithProfile(const XStr &profileName);
    // Runs the lookup on the calling thread. Nothing changes unless something was found.
    MetaLookupResult getMetaWith(const MetaLookupSpec &spec, const MetaLookupStatus &status = {},
                                 const XEvent *abort = nullptr);

private:
    explicit CDDATrackList(CDDADrive drive) : drive_(std::move(drive)) {}
    Pointer copyWithoutTracks() const;
    STCDTrack &addTrack(STCDTrack::Type type, int32_t number, uint32_t start, uint32_t end);

    CDDADrive drive_;
    STMetaCDTOCs tocs_;
    XMem cdText_;
    XStr upc_;                       // as read from the disc, as are
    std::map<int32_t, XStr> isrc_;   // these, by track number
    bool ripAsOne_ = false;
    std::vector<std::unique_ptr<CDDATrack>> tracks_;
};
