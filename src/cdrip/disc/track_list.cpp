/*
 * Builds the model of a disc from its tables of contents, adds what the subchannel tells, and
 * derives other models from it. initWithDrive reads the tables and lets the constructor create the
 * tracks; fillTrackTechnical can follow later and opens the drive again. The codes of the disc are
 * held in upc_ and isrc_ apart from the tags, so that restoreCodes can put them back into empty
 * fields at any time. Both kinds of copy start from copyWithoutTracks and then add their own
 * tracks.
 */
#include "cdrip/disc/track_list.h"

#include "cdrip/disc/subchannel_data.h"
#include "cdrip/drive/tables.h"
#include "cdrip/verification/corrivex.h"
#include "core/settings/settings.h"

#include <algorithm>
#include <array>

namespace
{

// Read from the subchannel of each track.
constexpr const wchar_t *TechnicalFields[] = {L"_TrackTechnical", L"_cdgap", L"_cdindex"};

// A nonzero setting turns off both the UPC in initWithDrive and all of fillTrackTechnical.
bool ReadsTechnical()
{
    return XRegistry::GetDWORD(L"NoTrackTechnical") == 0;
}

bool HasHiddenTrack(clCDDA &drive, const TOC &toc)
{
    const TOCTRACK &first = toc.Tracks[0];
    if (first.IsData() || first.TrackNumber != 1 || first.GetAddress() < MinHiddenTrackFrames ||
        XRegistry::GetDWORD(L"PreventHTOA") != 0)
        return false;
    // Not every drive can read this part. A scratch is only in some places.
    const auto middle = static_cast<int32_t>(first.GetAddress() / 2);
    // One readable frame is enough. If the first track starts at frame 1000, frames 0 and 500 are
    // tried, the second only if the first fails.
    return std::ranges::any_of(std::array{0, middle}, [&](int32_t frame) {
        uint8_t samples[CDBytesPerFrame];
        return drive.ReadFrames({frame, frame + 1}, samples) == clCDDA::ReadStatus::Done;
    });
}

// Many discs begin with some seconds of silence, which nobody wants as a track.
bool HoldsSound(clCDDA &drive, FrameRange range)
{
    constexpr int16_t loudestNoise = 32;   // -60 dB: transfers of old recordings are never quite silent
    int16_t samples[clCDDA::FramesPerCommand * CDBytesPerFrame / sizeof(int16_t)];
    for (; range.Count() > 0; range.Start += clCDDA::FramesPerCommand) {
        const int32_t end = std::min(range.Start + clCDDA::FramesPerCommand, range.End);
        // The last command can cover fewer frames than the buffer holds, but the check below looks
        // at all of it. Without this, a range shorter than one command would be judged by
        // uninitialized samples.
        std::ranges::fill(samples, 0);
        // What can't be read may be sound. A rip reports that.
        if (drive.ReadFrames({range.Start, end}, reinterpret_cast<uint8_t *>(samples)) !=
                clCDDA::ReadStatus::Done ||
            std::ranges::any_of(samples, [](int16_t sample) { return std::abs(sample) > loudestNoise; }))
            return true;
    }
    return false;
}

// Sets the flag and the text together, since the flag serves the code and the field is what the
// window shows.
void MarkPreemphasis(STCDTrack &track)
{
    track.Preemphasis = true;
    track.MetaData.SetValue(L"_TrackTechnical", L"Pre-Emphasis");
}

}   // namespace

XStr CDDATrack::field(std::wstring_view name) const
{
    return QXTag::multiValToDisplay(theTrack.MetaData.GetValue(name));
}

bool CDDATrack::ripInaccurate() const
{
    // The result stays until the track is ripped again.
    return theTrack.Status == TrackStatus::Error || theTrack.WasLeftOut() ||
           theTrack.GetRipResult().IsDoubtful();
}

bool CDDATrack::ripInsecure() const
{
    return ripInaccurate() || theTrack.GetRipResult().Secure == SecureStatus::SecureAfterReReading;
}

bool CDDATrack::ripMismatch() const
{
    const XStr checksum = crc();
    // Without an earlier checksum or a present one there is nothing to compare, which is no
    // mismatch. Numbers are compared, so the case of the hex digits does not matter.
    return theTrack.LastRipCRC != 0 && !checksum.IsEmpty() && checksum.HexToUInt64() != theTrack.LastRipCRC;
}

CDDATrackList::CDDATrackList(CDDADrive drive, const STMetaCDTOCs &tocs, bool withHiddenTrack)
    : drive_(std::move(drive)), tocs_(tocs)
{
    const std::span<const TOCTRACK> entries = TracksOf(tocs.CDTocRawLBA);
    // The hidden track gets number 0 and comes first, so it has index 0 in tracks_. It ends where
    // the first track of the table starts.
    if (withHiddenTrack)
        addTrack(STCDTrack::Audio, 0, 0, entries[0].GetAddress());
    const std::vector<FrameRange> audio = AudioTrackRanges(tocs);
    auto range = audio.begin();
    for (const TOCTRACK &entry : entries) {
        // The iterator advances for audio entries only, which keeps it in step with the ranges. A
        // data track ends at the address of the next entry, so the table must hold one more entry
        // after the last track.
        const uint32_t end =
            entry.IsData() ? (&entry)[1].GetAddress() : static_cast<uint32_t>((range++)->End);
        STCDTrack &track = addTrack(entry.IsData() ? STCDTrack::Data : STCDTrack::Audio, entry.TrackNumber,
                                    entry.GetAddress(), end);
        if (entry.HasPreemphasis())
            MarkPreemphasis(track);
        // If track 1 is audio and starts at frame 182, its GapFrames is 182. A disc that begins
        // with a data track has no such gap.
        if (&entry == entries.data() && !entry.IsData())
            track.GapFrames = entry.GetAddress();
    }
    updateMetaReadyForRipProfile({});
}

STCDTrack &CDDATrackList::addTrack(STCDTrack::Type type, int32_t number, uint32_t start, uint32_t end)
{
    // Each track has its own allocation, so the returned reference stays valid when the vector
    // grows.
    CDDATrack &track = *tracks_.emplace_back(std::make_unique<CDDATrack>());
    track.checked = type == STCDTrack::Audio && number != 0;
    track.theTrack.TrackType = type;
    track.theTrack.TrackNumber = number;
    track.theTrack.StartLBAAddress = start;
    track.theTrack.EndLBAAddress = end;
    return track.theTrack;
}

CDDATrackList::Pointer CDDATrackList::initWithDrive(const CDDADrive &drive)
try {
    clCDDA reader(drive.node());
    const STMetaCDTOCs tocs = ReadTablesOfContents(reader);
    if (!tocs.Valid)
        return nullptr;
    const bool hasHiddenTrack = HasHiddenTrack(reader, tocs.CDTocRawLBA);
    auto disc = std::make_shared<CDDATrackList>(drive, tocs, hasHiddenTrack);
    // The constructor leaves the hidden track unchecked. Only sound in it, or a part that can't be
    // read, checks it here.
    if (hasHiddenTrack)
        disc->setTrackChecked(0, HoldsSound(reader, {0, static_cast<int32_t>(disc->tracks_[0]->endLBA())}));
    disc->cdText_ = reader.ReadCDText();
    if (ReadsTechnical())
        disc->upc_ = reader.ReadUPC();   // lookups use it to choose among the releases of an album
    // Only the UPC can be filled in at this point, as isrc_ is empty until fillTrackTechnical has
    // run.
    disc->restoreCodes();
    return disc;
} catch (const RipError &) {
    return nullptr;
}

void CDDATrackList::fillTrackTechnical()
try {
    // Set before any work, so that the early return and a RipError count as completed, too, and
    // nobody waits for data that will not come.
    isTechnicalComplete_ = true;
    if (!ReadsTechnical())
        return;
    clCDDA reader(drive_.node());
    // Throws a RipError if the drive holds another disc, whose codes would otherwise end up in
    // this model.
    reader.ExpectDisc(tocs_.CDTocRawLBA);
    std::map<int32_t, TrackSubchannelData> found = ReadSubchannelData(reader, tocs_);
    for (STCDTrack *track : trackRecords()) {
        // Tracks without subchannel data, such as data tracks and the hidden one, get an empty
        // entry here and so keep their fields.
        const TrackSubchannelData &data = found[track->TrackNumber];
        isrc_[track->TrackNumber] = data.ISRC;
        // Pre-emphasis is only added. A flag from the table of contents stays even if the
        // subchannel does not confirm it.
        if (data.Preemphasis)
            MarkPreemphasis(*track);
        for (const auto &[name, value] :
             {std::pair(L"_cdgap", data.Gap), std::pair(L"_cdindex", data.Indexes)})
            if (!value.IsEmpty())
                track->MetaData.SetValue(name, value);
    }
    restoreCodes();
} catch (const RipError &) {
    // The disc was removed. The watcher will notice that.
}

void CDDATrackList::copyTechnicalFrom(const CDDATrackList &other)
{
    isTechnicalComplete_ = other.isTechnicalComplete_;
    isrc_ = other.isrc_;
    // Tracks are paired by index, so both models must have the same tracks in the same order,
    // including a hidden one.
    for (size_t i = 0; i < tracks_.size(); ++i) {
        const STCDTrack &from = other.tracks_[i]->theTrack;
        STCDTrack &to = tracks_[i]->theTrack;
        to.Preemphasis = from.Preemphasis;
        for (const wchar_t *name : TechnicalFields)
            if (const XStr value = from.MetaData.GetValue(name); !value.IsEmpty())
                to.MetaData.SetValue(name, value);
        // The disc's own code replaces that of a lookup, which can be of another release, but not what the
        // user typed.
        const XStr current = to.MetaData.GetValue(L"ISRC"), &code = isrc_[to.TrackNumber];
        // A current code that equals one of the MusicBrainz results came from the lookup and is
        // replaced. One that matches none of them is taken as typed and stays. An empty one is
        // left to restoreCodes below.
        const auto isFound = [&](const NTag &found) { return found.GetValue(L"ISRC") == current; };
        if (!code.IsEmpty() && std::ranges::any_of(providerResults.MusicBrainzMeta, isFound))
            to.MetaData.SetValue(L"ISRC", code);
    }
    restoreCodes();
}

void CDDATrackList::restoreCodes()
{
    // Never overwrites a value, so it can be called repeatedly, after each step that may have
    // brought new codes or emptied the fields.
    const auto fill = [](STCDTrack &track, const wchar_t *name, const XStr &code) {
        if (!code.IsEmpty() && track.MetaData.GetValue(name).IsEmpty())
            track.MetaData.SetValue(name, code);
    };
    for (STCDTrack *track : trackRecords()) {
        fill(*track, L"UPC", upc_);
        fill(*track, L"ISRC", isrc_[track->TrackNumber]);
    }
}

bool CDDATrackList::isStillPresent() const
try {
    // A drive that can't be opened and a different disc both end in the handler below, and count
    // as absent.
    clCDDA(drive_.node()).ExpectDisc(tocs_.CDTocRawLBA);
    return true;
} catch (const RipError &) {
    return false;
}

void CDDATrackList::checkIfInCV()
{
    // Without an answer, the status keeps its earlier value instead of becoming NotInDatabase.
    if (const std::optional<bool> isKnown = CheckDiscInVerificationDatabase(tocs_.CDTocCDExtraLBA))
        CVDiscStatus = *isKnown ? CVStatus::InDatabase : CVStatus::NotInDatabase;
}

CDDATrackList::Pointer CDDATrackList::copyWithoutTracks() const
{
    Pointer copy(new CDDATrackList(drive_));
    copy->tocs_ = tocs_;
    copy->cdText_ = cdText_;
    copy->upc_ = upc_;
    copy->isrc_ = isrc_;
    copy->isTechnicalComplete_ = isTechnicalComplete_;
    copy->metaSource = metaSource;
    copy->artistOfDisc = artistOfDisc;
    copy->stampedTags = stampedTags;
    copy->coverFailure = coverFailure;
    copy->titlesFailure = titlesFailure;
    // An atomic can't be copied, so its value is loaded first.
    copy->CVDiscStatus = CVDiscStatus.load();
    return copy;
}

CDDATrackList::Pointer CDDATrackList::copyForMetaOps() const
{
    Pointer copy = copyWithoutTracks();
    copy->ripAsOne_ = ripAsOne_;
    copy->trackNumberOffset = trackNumberOffset;
    copy->providerResults = providerResults;
    copy->lacksCover = lacksCover;
    copy->lacksBestTitles = lacksBestTitles;
    copy->lacksLookup = lacksLookup;
    copy->rippedFiles = rippedFiles;
    copy->missingFiles = missingFiles;
    for (const auto &track : tracks_) {
        const STCDTrack &from = track->theTrack;
        STCDTrack &to =
            copy->addTrack(from.TrackType, from.TrackNumber, from.StartLBAAddress, from.EndLBAAddress);
        to.Preemphasis = from.Preemphasis;
        to.GapFrames = from.GapFrames;
        // Get returns a copy under the lock of the source, and Set then takes the other lock. The
        // two are never held together, so they can't block each other.
        to.MetaData.Set(from.MetaData.Get());
        // addTrack has chosen a default, which must not replace the user's choice.
        copy->tracks_.back()->checked = track->checked;
    }
    return copy;
}

CDDATrackList::Pointer CDDATrackList::initRipAsOne(uint32_t startLBA, uint32_t endLBA) const
{
    Pointer copy = copyWithoutTracks();
    copy->ripAsOne_ = true;
    // The range gets track number 1, so restoreCodes would otherwise give it the ISRC of the
    // disc's first track.
    copy->isrc_.clear();
    copy->providerResults.FablewickAlbumArt = providerResults.FablewickAlbumArt;
    XStrList artists;
    for (const auto &track : tracks_)
        artists.Add(track->theTrack.MetaData.GetValue(L"Artist"));
    copy->artistOfDisc = CommonArtist(artists);
    STCDTrack &range = copy->addTrack(STCDTrack::Audio, 1, startLBA, endLBA);
    // The range begins with this track, or else with the hidden one.
    const auto first = std::ranges::find_if(tracks_, [=](const auto &track) {
        return track->isAudio() && track->number() && track->endLBA() > startLBA;
    });
    if (first != tracks_.end()) {
        // Measured fields do not apply to the range. With the gap of the first track, for example, the effect
        // "Remove Gaps" would truncate it.
        NTag tags = (*first)->theTrack.MetaData.Get();
        std::erase_if(tags.Tags, [](const STInternalTag &tag) { return IsMeasuredField(tag.Name); });
        tags.RemoveByName(L"ISRC");
        range.MetaData.Set(std::move(tags));
    }
    // Ends are exclusive: a track that starts at 1000 does not overlap a range that ends there.
    // One overlapping track without pre-emphasis is enough to leave the range unmarked.
    const auto overlapsPlainAudio = [&](const auto &track) {
        return track->startLBA() < endLBA && track->endLBA() > startLBA && !track->theTrack.Preemphasis;
    };
    if (std::ranges::none_of(tracks_, overlapsPlainAudio))
        MarkPreemphasis(range);
    // Has to follow the copying of the tags, since the profile name is read from them.
    copy->updateMetaReadyForRipProfile(range.MetaData.GetValue(L"Profile"));
    return copy;
}

bool CDDATrackList::isSameDisc(const CDDATrackList &other) const
{
    // Discs with equal tables still count as different if their UPCs show that they are other
    // editions.
    return IsSameTOC(tocs_.CDTocRawLBA, other.tocs_.CDTocRawLBA) && !AreOtherEditions(upc_, other.upc_);
}

uint32_t CDDATrackList::lbaMin() const
{
    // The hidden track is audio, too, so with one the range starts at 0 and not at track 1.
    const auto first = std::ranges::find_if(tracks_, &CDDATrack::isAudio);
    return first == tracks_.end() ? 0 : (*first)->startLBA();
}

uint32_t CDDATrackList::lbaMax() const
{
    // Searching from the back skips data tracks at the end of the disc. Without audio tracks, both
    // limits are 0.
    const auto last = std::ranges::find_if(tracks_.rbegin(), tracks_.rend(), &CDDATrack::isAudio);
    return last == tracks_.rend() ? 0 : (*last)->endLBA();
}

std::vector<STCDTrack *> CDDATrackList::trackRecords() const
{
    // The pointers include data tracks and the hidden one. The model owns the records, so it has
    // to outlive them.
    std::vector<STCDTrack *> records;
    for (const auto &track : tracks_)
        records.push_back(&track->theTrack);
    return records;
}

void CDDATrackList::setTrackChecked(size_t index, bool checked)
{
    // The index is not checked, so it must be below the number of tracks.
    tracks_[index]->checked = checked && tracks_[index]->isAudio();
}
