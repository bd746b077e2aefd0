#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/drive/drives.h"
#include "cdrip/rip_status.h"
#include "engine/queries/media_file_info.h"
#include "metadata/lookup.h"

#include <map>
#include <memory>
#include <set>

// A track as the window shows it. Members other than theTrack are used on the main thread only.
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

    // Returns a tag field on one line. Several values are separated by "; ".
    XStr field(std::wstring_view name) const;
    XStr crc() const { return field(L"_CRC"); }
    XStr ISRC() const { return field(L"ISRC"); }
    XStr cdgap() const { return field(L"_cdgap"); }
    XStr cdindex() const { return field(L"_cdindex"); }
    XStr trackTechnical() const { return field(L"_TrackTechnical"); }

    bool refreshRipState() { return theTrack.StatusChanged.exchange(false); }   // whether to redraw the track
    bool ripInaccurate() const;   // the track is missing or may contain errors
    bool ripInsecure() const;     // the same, or frames had to be read again
    bool ripMismatch() const;     // the checksum differs from that of the previous rip
};

// Whether the Corrivex database ("CV") contains the disc.
enum class CVStatus { Unknown, InDatabase, NotInDatabase };

// The model of a disc. One thread may use it at a time, except for the track records, which a rip and a
// preview share.
class CDDATrackList
{
public:
    using Pointer = std::shared_ptr<CDDATrackList>;

    // These four access the drive or the network: do not call them on the main thread. An abort throws
    // user_abort.
    // Null without a readable audio disc. A hidden track is checked if it holds sound.
    static Pointer initWithDrive(const CDDADrive &drive);
    void fillTrackTechnical();   // reads codes, pre-emphasis, gaps and indexes, which can take 30 s
    bool isStillPresent() const;
    void checkIfInCV();   // sets CVDiscStatus

    // All audio tracks except the hidden one are checked, and all tracks have default titles.
    CDDATrackList(CDDADrive drive, const STMetaCDTOCs &tocs, bool withHiddenTrack = false);
    // Returns a model with one checked track for this range, with the metadata of the track in
    // which it begins.
    Pointer initRipAsOne(uint32_t startLBA, uint32_t endLBA) const;
    Pointer copyForMetaOps() const;   // an independent copy without the status of a rip

    // Whether fillTrackTechnical has ended. What could not be read is missing then, too.
    bool isTechnicalComplete() const { return isTechnicalComplete_; }
    void copyTechnicalFrom(const CDDATrackList &other);   // another model of this disc
    void restoreCodes();   // fills the fields "UPC" and "ISRC" if they are empty

    const CDDADrive &drive() const { return drive_; }
    const XStr &driveName() const { return drive_.name(); }
    const STMetaCDTOCs &metaCDTOCs() const { return tocs_; }
    bool isSameDisc(const CDDATrackList &other) const;
    bool ripAsOne() const { return ripAsOne_; }
    uint32_t lbaMin() const;   // the range of the audio tracks
    uint32_t lbaMax() const;

    const std::vector<std::unique_ptr<CDDATrack>> &tracks() const { return tracks_; }   // in disc order
    std::vector<STCDTrack *> trackRecords() const;
    void setTrackChecked(size_t index, bool checked);   // data tracks are never checked

    std::atomic<CVStatus> CVDiscStatus = CVStatus::Unknown;
    std::vector<STErrorInfo> statusErrors;   // of the last rip
    std::vector<STErrorInfo> statusInfos;
    uint64_t ripStart = 0;
    std::set<XFileName> earlierRips;   // existing files that held the track with their name before it
    // Whether the file may have only the name in common with its track, since it is from another disc.
    bool isOtherTrack(const STEarlierOutput &file) const { return !earlierRips.contains(file.Path); }
    XStrList coverFailure;    // why the disc has no cover, if a lookup could not fetch it
    XStrList titlesFailure;   // why no titles were found, if a service could not be asked
    // The one of the two that a rip is to report. Titles that the user typed are not missing.
    const XStrList &lookupFailure() const { return isMetaBlank() ? titlesFailure : coverFailure; }

    int32_t trackNumberOffset = 0;   // added to the track numbers in the tags
    XStr metaSource;                 // as DiscMetadata::Source
    XStr artistOfDisc;               // only for a range: the one that the tracks of its disc have in common
    XStr stampedTags;                // the custom tags of the profile that were written last
    STIntelMetas providerResults;    // the results of each metadata provider
    bool lacksCover = false;         // as DiscMetadata::LacksCover
    bool lacksBestTitles = false;    // as DiscMetadata::LacksBestTitles
    bool lacksLookup = true;         // as DiscMetadata::LacksLookup
    std::vector<RippedFile> rippedFiles;    // as DiscMetadata::RippedFiles
    std::vector<RippedFile> missingFiles;   // as DiscMetadata::MissingFiles
    std::vector<RippedFile> rippedFilesOf(const CDDATrack &track) const;
    // Adds the finished files of an interrupted rip, and removes the marks of tracks that are not missing any
    // more.
    void addRecoveredFiles(const std::vector<RippedFile> &files);

    DiscRecord discRecord() const;
    DiscMetadata metadata() const;
    DiscMetadata takeMetadata();   // moves the tags out of the tracks, which avoids copying the covers
    // Ignored if the number of tracks differs. Fields that were read from the disc or set by a rip are kept.
    void setMetadata(DiscMetadata metadata);
    void copyMetaFrom(const CDDATrackList &other) { setMetadata(other.metadata()); }
    bool isThisCDCompilation() const;
    bool isMetaBlank() const;
    bool shouldAutoGetMeta() const;   // there are no titles, or only those from CD-Text
    void onMetaUserEdited();
    void clearMeta();
    bool saveMeta() const;   // to the cache; does nothing for a model of initRipAsOne
    void restoreRipResults(const TrackTags &cached);   // for a disc that was only taken out to clean it
    // Fills in "Title", "Track", "Profile" (removed for an empty name) and "Compilation". Returns whether a
    // field changed.
    bool updateMetaReadyForRipProfile(const XStr &profileName);
    // Sets the custom fields of the profile, except those that the user edited for this disc.
    void stampCustomMetaWithProfile(const XStr &profileName);
    // Runs the lookup on the calling thread. The metadata only changes if something was found.
    MetaLookupResult getMetaWith(const MetaLookupSpec &spec, const MetaLookupStatus &status = {},
                                 const XEvent *abort = nullptr);

private:
    explicit CDDATrackList(CDDADrive drive) : drive_(std::move(drive)) {}
    Pointer copyWithoutTracks() const;
    STCDTrack &addTrack(STCDTrack::Type type, int32_t number, uint32_t start, uint32_t end);

    CDDADrive drive_;
    STMetaCDTOCs tocs_;
    XMem cdText_;
    XStr upc_;                       // read from the disc
    std::map<int32_t, XStr> isrc_;   // read from the disc, by track number
    bool isTechnicalComplete_ = false;
    bool ripAsOne_ = false;
    std::vector<std::unique_ptr<CDDATrack>> tracks_;
};
