#include "apps/ripper/state/shown_disc.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "apps/ripper/state/options/tables.h"
#include "apps/ripper/state/rip/ripped_files.h"
#include "artwork/tag_artwork.h"
#include "cdrip/encoding/tag_elements.h"
#include "cdrip/rip_settings.h"
#include "core/application.h"
#include "core/clock.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "core/threads/abort.h"
#include "metadata/cache.h"
#include "tags/dates.h"
#include "ui/models/main_thread.h"

#include <set>

static std::vector<ShownDisc *> shownDiscs;   // of all windows

ShownDisc::ShownDisc(const ProfileSettings &settings) : settings_(settings)
{
    shownDiscs.push_back(this);
    connect(&settings, &ProfileSettings::profileChanged, this, [this] {
        if (trackList_ && !hasCurrentCustomTags())
            stampCustomTags();
        else
            updateFixedMetaValues();
    });
    connect(&settings, &ProfileSettings::changed, this, &ShownDisc::refreshOutputs);
    connect(&settings, &ProfileSettings::changed, this, &ShownDisc::findOldTags);
    connect(this, &ShownDisc::trackListChanged, this, &ShownDisc::findOldTags);
    connect(this, &ShownDisc::metaChanged, this, &ShownDisc::findOldTags);
    saveTimer_.setSingleShot(true);
    saveTimer_.setInterval(10'000);   // each time, the whole cache is written
    connect(&saveTimer_, &QTimer::timeout, this, [this] { saveMeta(true); });
}

ShownDisc::~ShownDisc()
{
    std::erase(shownDiscs, this);
}

// Removes custom tags that the user has not changed. Common fields stay, since the disc may have had the same
// value without them.
static void removeCustomTags(const CDDATrackList &disc, const XStr &stored)
{
    const XStrList common = QXGlobalOptions::standardMetaFields();
    for (STCDTrack *const track : disc.trackRecords())
        track->MetaData.Edit([&](NTag &tags) {
            for (const auto &[name, value] : parseCustomTags(stored))
                if (!common.Find(name, true) && tags.GetValue(name) == value &&
                    !tags.Contains(EditedMark(name)))
                    tags.RemoveByName(name);
        });
}

void ShownDisc::setTrackList(CDDATrackList::Pointer trackList)
{
    if (trackList == trackList_)
        return;
    if (trackList_)
        Q_EMIT commitRequested();
    saveMeta();
    endReadingCache();
    Q_EMIT trackListAboutToChange();
    trackList_ = std::move(trackList);
    hasOldNames_ = false;
    wasEdited_ = false;
    tracks_.clear();
    selected_.clear();
    if (trackList_) {
        trackList_->updateMetaReadyForRipProfile(settings_.profile().profileName());
        for (const auto &track : trackList_->tracks())
            tracks_.emplace_back(*track);
    }
    Q_EMIT trackListChanged();
    if (trackList_ && !hasCurrentCustomTags())   // the profile was changed while another list was shown
        stampCustomTags();
    else
        refreshOutputs();
}

void ShownDisc::bumpDiscUnique()
{
    discUnique_ = XRegistry::Increment(L"LastDiscUniqueID");
}

std::vector<size_t> ShownDisc::tracksWhere(bool (*test)(const TrackInfo &)) const
{
    std::vector<size_t> indexes;
    for (size_t index = 0; index < tracks_.size(); ++index)
        if (test(tracks_[index]))
            indexes.push_back(index);
    return indexes;
}

std::vector<size_t> ShownDisc::allTracks() const
{
    return tracksWhere([](const TrackInfo &) { return true; });
}

std::vector<size_t> ShownDisc::audioTracks() const
{
    return tracksWhere([](const TrackInfo &track) { return track.isAudio; });
}

std::vector<size_t> ShownDisc::checkedTracks() const
{
    return tracksWhere([](const TrackInfo &track) { return track.checked; });
}

std::vector<size_t> ShownDisc::withoutExtraTracks(std::vector<size_t> tracks) const
{
    const auto isExtra = [this](size_t index) {
        return !tracks_[index].isAudio || tracks_[index].number == 0;
    };
    if (!std::ranges::all_of(tracks, isExtra))
        std::erase_if(tracks, isExtra);
    return tracks;
}

void ShownDisc::setSelectedTracks(std::vector<size_t> tracks)
{
    std::ranges::sort(tracks);
    // Who clicks a data track and then types an artist means the disc.
    if (std::ranges::none_of(tracks, [this](size_t index) { return tracks_[index].isAudio; }))
        tracks.clear();
    if (tracks == selected_)
        return;
    Q_EMIT selectionAboutToChange();
    selected_ = std::move(tracks);
    Q_EMIT selectionChanged();
}

void ShownDisc::setChecks(const std::function<bool(size_t, const TrackInfo &)> &isChecked)
{
    for (const size_t index : allTracks()) {
        trackList_->setTrackChecked(index, isChecked(index, tracks_[index]));
        tracks_[index].checked = tracks_[index].record->checked;
    }
    Q_EMIT checksChanged();
}

bool ShownDisc::isCompilation() const
{
    return trackList_ && trackList_->isThisCDCompilation();
}

bool ShownDisc::hasSeveralArtists() const
{
    std::set<XStr> artists;
    for (const size_t index : withoutExtraTracks(allTracks()))
        artists.insert(tracks_[index].tags.GetValue(L"Artist"));
    return artists.size() > 1;
}

int ShownDisc::trackNumberOffset() const
{
    return trackList_ ? trackList_->trackNumberOffset : 0;
}

// Returns the path without an extension. Does not access the disk, which may be in standby.
static XStr pathOf(const ZKTFileNaming &naming, const QXMediaFileInfo &info)
{
    const std::optional<XStr> subPath = naming.subPathForSource({}, &info);
    return naming.destination && subPath
               ? EnsureTrailingSlash(naming.destination->url()) + naming.shownSubPath(*subPath)
               : XStr();
}

// A new rip replaces the files in the chosen folders and formats, so that others only count if there are
// none. A file that was moved or deleted since the rip does not count, and one that was changed has new tags.
// This is checked in the background, because the disk may be in standby.
void ShownDisc::findOldTags()
{
    struct Candidates {
        XStr fields;                     // of the track now
        std::vector<RippedFile> files;   // the first one counts that still exists
    };
    std::vector<Candidates> tracks;
    if (trackList_ && !trackList_->rippedFiles.empty())
        for (const ZKTMultiEncEntry &output : settings_.profile().outputs())
            for (const size_t index : allTracks()) {
                const CDDATrack &track = *trackList_->tracks()[index];
                Candidates found = {track.theTrack.WrittenFields(), trackList_->rippedFilesOf(track)};
                const XStr path = pathOf(output.fileNaming, infoForNaming(index));
                std::ranges::stable_partition(
                    found.files, [&](const RippedFile &file) { return isOfOutput(file, output, path); });
                std::ranges::stable_partition(found.files, [&](const RippedFile &file) {
                    return file.Path == path + output.outputExtension();
                });
                if (!std::ranges::all_of(
                        found.files, [&](const XStr &fields) { return fields == found.fields; },
                        &RippedFile::Fields))
                    tracks.push_back(std::move(found));
            }
    const auto show = [this, generation = ++oldTagsGeneration_](bool found, bool canReplace) {
        if (generation != oldTagsGeneration_ ||
            (found == isNewerThanFiles_ && canReplace == canReplaceOldTags_))
            return;
        isNewerThanFiles_ = found;
        canReplaceOldTags_ = canReplace;
        Q_EMIT oldTagsFound();
    };
    if (tracks.empty())
        return show(false, false);
    runInBackground(this, [show, tracks] {
        const auto isThere = [](const RippedFile &file) {
            return file.Path.IsEmpty() || FileExists(file.Path);
        };
        bool found = false, canReplace = false;
        for (const Candidates &track : tracks) {
            const auto file = std::ranges::find_if(track.files, isThere);
            if (file == track.files.end() || file->Fields == track.fields ||
                !(file->Path.IsEmpty() || isAsRipped(*file)))
                continue;
            found = true;
            canReplace = canReplace || !file->WasKept;
        }
        return [=] { show(found, canReplace); };
    });
}

// Files with other names stay known, since they may be better than the new ones. Of images, which have no
// path here, only the latest does.
static void addRipResults(CDDATrackList &disc, const std::vector<ZKTMultiEncEntry> &outputs)
{
    for (const auto &track : disc.tracks()) {
        track->theTrack.AddLastCRCToTags();
        std::vector<STTrackEncoder> &encoders = track->theTrack.lstTrackEncoders;
        if (track->theTrack.Status != TrackStatus::Complete &&
            std::ranges::none_of(encoders, &STTrackEncoder::IsMissing))
            continue;   // the outputs can be those of an earlier rip
        std::vector<RippedFile> files;
        for (STTrackEncoder &output : encoders) {
            const bool isMissing = std::exchange(output.IsMissing, false);
            if (!isMissing && !output.IsComplete && !output.KeepsEarlierFile)
                continue;
            const XStr path = storedPath(output.Encoder, output.OutputName);
            const auto isOfThisOutput = [&](const RippedFile &old) {
                return old.TrackNumber == track->number() &&
                       isOfOutput(old, outputs[output.EncoderIndex], output.OutputName);
            };
            std::erase_if(disc.missingFiles, isOfThisOutput);
            if (isMissing) {   // an earlier file can still be there
                const XStr error = track->theTrack.MetaData.GetValue(L"_RipError");
                disc.missingFiles.push_back({track->number(), path, 0, {}, error});
                continue;
            }
            const auto kept = std::ranges::find_if(disc.rippedFiles, [&](const RippedFile &old) {
                return old.TrackNumber == track->number() && old.Path == path;
            });
            if (output.KeepsEarlierFile && kept != disc.rippedFiles.end()) {
                kept->WasKept = true;
                kept->Audio = output.EarlierAudio;
            }
            if (!output.WasWritten())   // it is the earlier file, or there is none
                continue;
            std::erase_if(disc.rippedFiles, [&](const RippedFile &old) {
                return old.Path.StartsWith(L"/") ? old.Path == path   // also if it was that of another track
                                                 : isOfThisOutput(old);
            });
            files.push_back({track->number(), path, GetTimeTicks(), track->theTrack.WrittenFields(),
                             track->theTrack.MetaData.GetValue(L"CorrivexResult"), output.Audio,
                             disc.ripStart});
        }
        disc.rippedFiles.insert(disc.rippedFiles.begin(), files.begin(), files.end());
    }
    constexpr size_t maxFilesPerTrack = 8;
    disc.rippedFiles.resize(std::min(disc.rippedFiles.size(), maxFilesPerTrack * disc.tracks().size()));
}

// Looks for earlier files that the ripped tracks have under another name.
void ShownDisc::findOldNames(const std::vector<ZKTMultiEncEntry> &outputs)
{
    hasOldNames_ = false;
    XStrList written, earlier;
    for (const auto &track : trackList_->tracks()) {
        if (track->theTrack.Status != TrackStatus::Complete)
            continue;   // the outputs can be those of an earlier rip
        for (const STTrackEncoder &output : track->theTrack.lstTrackEncoders) {
            const auto &folder = outputs[output.EncoderIndex].fileNaming.destination;
            if (!output.WasWritten() || output.IsCueImage() || !folder)
                continue;
            written.Add(output.OutputName);
            for (const RippedFile &old : trackList_->rippedFilesOf(*track))
                if (old.Path.StartsWith(EnsureTrailingSlash(folder->url())) &&
                    GetFileExtension(old.Path) == GetFileExtension(output.OutputName))
                    earlier.Add(old.Path);
        }
    }
    runInBackground(this, [this, disc = trackList_, written, earlier, ripped = trackList_->rippedFiles] {
        FileNumbers numbers;   // on disks that ignore case, a corrected name can be that of the same file
        std::set<size_t> files;
        std::set<XStr> folders;
        for (const XStr &path : written) {
            files.insert(numbers.Of(path));
            folders.insert(GetParentFolder(path));
        }
        const auto isLeft = [&](const XStr &path) {
            return FileExists(path) && !files.contains(numbers.Of(path));
        };
        const auto hasRenamed = [&](const XStr &folder) {
            return hasRenamedFile(folder, ripped, {written.begin(), written.end()});
        };
        const bool found = std::ranges::any_of(earlier, isLeft) || std::ranges::any_of(folders, hasRenamed);
        return [this, disc, found] {
            if (!found)
                return;
            Q_EMIT oldNamesFound(disc);
            if (disc != trackList_)
                return;
            hasOldNames_ = true;
            Q_EMIT oldTagsFound();
        };
    });
}

void ShownDisc::onRipped(const std::vector<ZKTMultiEncEntry> &outputs)
{
    hasUnsavedMetadata_ = true;
    findOldNames(outputs);
    addRipResults(*trackList_, outputs);
    findOldTags();
    // Another drive may hold a copy of the disc, whose rip must know which files are better.
    for (ShownDisc *const other : shownDiscs)
        if (other != this && other->trackList_ && !other->trackList_->ripAsOne() && !trackList_->ripAsOne() &&
            other->trackList_->isSameDisc(*trackList_)) {
            other->trackList_->rippedFiles = trackList_->rippedFiles;
            other->trackList_->missingFiles = trackList_->missingFiles;
            other->findOldTags();
        }
}

// Returns the file that the track has in the folder and the format of this output: that with the given path,
// which has no extension, or else the newest. If the last rip went there, its file counts, even if the user
// has typed another folder.
static const RippedFile *findFile(const STCDTrack &track, const std::vector<RippedFile> &files,
                                  const ZKTMultiEncEntry &output, const XStr &path)
{
    const auto &folder = output.fileNaming.destination;
    const auto last = std::ranges::find_if(track.lstTrackEncoders, [&](const STTrackEncoder &ripped) {
        return ripped.WasWritten() && ripped.Encoder == output.encoder && folder &&
               ripped.Folder == folder->url();
    });
    const XStr wanted = last == track.lstTrackEncoders.end() ? path + output.outputExtension()
                                                             : storedPath(last->Encoder, last->OutputName);
    auto found = std::ranges::find(files, wanted, &RippedFile::Path);
    if (found == files.end() && last == track.lstTrackEncoders.end())
        found = std::ranges::find_if(files,
                                     [&](const RippedFile &file) { return isOfOutput(file, output, path); });
    return found == files.end() ? nullptr : &*found;
}

// Shows the marks of the files in the chosen folders and formats, but none of other formats. Those of another
// folder stay if this one has no file: the tracks that are missing there can then be ripped to it. A test
// doesn't make up for missing files, so their marks return with the disc.
void ShownDisc::markFaultyFiles()
{
    if (!trackList_ || (trackList_->rippedFiles.empty() && trackList_->missingFiles.empty()))
        return;
    const std::vector<ZKTMultiEncEntry> outputs = settings_.profile().outputs();
    const bool isTest = !savesFiles(outputs);
    for (const size_t index : audioTracks()) {
        STCDTrack &track = trackList_->tracks()[index]->theTrack;
        const std::vector<RippedFile> files = trackList_->rippedFilesOf(*trackList_->tracks()[index]);
        std::vector<RippedFile> missing = trackList_->missingFiles;
        std::erase_if(missing, [&](const RippedFile &file) { return file.TrackNumber != track.TrackNumber; });
        std::optional<XStr> error;         // if any of the chosen files is missing
        std::optional<RippedFile> worst;   // of the others
        // Whether the mark is that of another format, and can return with it.
        bool isOfOtherFormat = !isTest && !(files.empty() && missing.empty());
        for (const ZKTMultiEncEntry &output : outputs) {
            const XStr path = pathOf(output.fileNaming, infoForNaming(index));
            for (const RippedFile &file : missing)
                if (isOfOutput(file, output, path) || (isTest && files.empty() && !track.WasOnlyTested()))
                    error = file.Result;
            if (const RippedFile *const file = findFile(track, files, output, path); file && file->Result) {
                const RipResult result = ParseRipResultText(*file->Result);
                const RipResult before = worst ? ParseRipResultText(*worst->Result) : RipResult();
                if (!(result.IsUnreliable() ? before.IsUnreliable() : before.IsDoubtful()))
                    worst = *file;
            }
            const auto hasFormat = [&](const RippedFile &file) {
                return GetFileExtension(file.Path) == output.outputExtension();
            };
            isOfOtherFormat = isOfOtherFormat && std::ranges::none_of(files, hasFormat) &&
                              std::ranges::none_of(missing, hasFormat);
        }
        const XStr shownError = track.MetaData.GetValue(L"_RipError");
        if (error) {
            if (*error != shownError)
                track.ShowMissing(*error);
        } else if (!shownError.IsEmpty() && missing.empty()) {
            continue;   // an older version has stored the error, which can be about this file
        } else if (!worst) {
            if (isOfOtherFormat && track.RippingOrRipped)
                track.HideMark();
        } else if (track.RippingOrRipped || track.IsMarkHidden ||
                   ParseRipResultText(*worst->Result).IsDoubtful()) {
            track.ShowFile(*worst);   // good marks only last until the disc leaves
        }
    }
    refreshRipState();
}

void ShownDisc::onUserEdited()
{
    hasUnsavedMetadata_ = wasEdited_ = true;
    if (!saveTimer_.isActive())
        saveTimer_.start();
}

void ShownDisc::setTrackNumberOffset(int offset)
{
    if (!trackList_ || std::exchange(trackList_->trackNumberOffset, offset) == offset)
        return;
    onUserEdited();
    updateFixedMetaValues();
}

TrackTags ShownDisc::tags() const
{
    TrackTags tags;
    for (const TrackInfo &track : tracks_)
        tags.push_back(track.tags);
    return tags;
}

void ShownDisc::editTags(const std::function<void(TrackTags &)> &edit)
{
    if (!trackList_)
        return;
    const TrackTags before = tags();
    TrackTags edited = before;
    edit(edited);
    followTypedTexts(before, edited);
    const TextPairs customTags = parseCustomTags(trackList_->stampedTags);
    for (size_t i = 0; i < edited.size(); ++i) {
        RemoveOtherSortNames(tracks_[i].tags, edited[i]);
        for (const auto &[name, value] : customTags)
            if (edited[i].GetValue(name) != tracks_[i].tags.GetValue(name))
                edited[i].SetValue(EditedMark(name), L"1");
    }
    // Only the changes are copied, since a rip may have added its results after the snapshot was read.
    for (size_t index = 0; STCDTrack * record : trackList_->trackRecords()) {
        if (edited[index].GetValue(L"Title").IsEmpty())
            edited[index].SetValue(L"Title", record->Name());   // as on a disc without titles
        record->MetaData.Edit([&](NTag &tag) { applyTagChanges(tracks_[index].tags, edited[index], tag); });
        ++index;
    }
    trackList_->onMetaUserEdited();
    onUserEdited();
    reloadTags();
}

void ShownDisc::replaceTags(const std::function<void(TrackTags &)> &edit)
{
    const bool hadTitles = trackList_ && !trackList_->isMetaBlank();
    saveMeta();
    editTags(edit);
    if (hadTitles)
        saveTimer_.stop();
}

NTag ShownDisc::firstTrackTags() const
{
    return tracks_.empty() ? NTag()
                           : tracks_[withoutExtraTracks(allTracks())[0]].record->theTrack.MetaData.Get();
}

void ShownDisc::setPictures(const ArtworkList &pictures)
{
    if (!trackList_)
        return;
    for (STCDTrack *record : trackList_->trackRecords())
        record->MetaData.Edit([&](NTag &tag) { setArtworks(tag, pictures); });
    trackList_->lacksCover = false;   // even if the user has removed them
    trackList_->coverFailure.Clear();
    onUserEdited();
    reloadTags();
}

void ShownDisc::replaceMetadata(DiscMetadata metadata, bool needsSaving)
{
    trackList_->setMetadata(std::move(metadata));
    hasUnsavedMetadata_ |= needsSaving;
    updateFixedMetaValues();
    Q_EMIT metaReplaced();
    saveMeta();   // later, this could replace what the user types in another window with the same disc
}

void ShownDisc::addFoundPictures(const DiscMetadata &found)
{
    trackList_->providerResults = found.Candidates;
    trackList_->lacksCover = found.LacksCover;
    for (size_t index = 0; STCDTrack * record : trackList_->trackRecords()) {
        record->MetaData.Edit([&](NTag &tag) { setArtworks(tag, artWorkElems(found.Tracks[index])); });
        ++index;
    }
    hasUnsavedMetadata_ = true;
    reloadTags();
    saveMeta();   // as above
}

void ShownDisc::onUnknown()
{
    if (!std::exchange(trackList_->lacksLookup, false) || trackList_->isMetaBlank())
        return;   // without titles, the disc is looked up again anyway
    hasUnsavedMetadata_ = true;
    saveMeta();   // as above
}

void ShownDisc::setEditedMetadata(DiscMetadata metadata)
{
    trackList_->setMetadata(std::move(metadata));
    trackList_->restoreCodes();   // they may have been read during the review or the search
    trackList_->onMetaUserEdited();
    onUserEdited();
    stampCustomTags();
    Q_EMIT metaReplaced();
}

void ShownDisc::clearMeta()
{
    if (!trackList_)
        return;
    // The cache keeps what is cleared until the disc is edited or ripped. Until then, it can be retrieved.
    saveMeta();
    trackList_->clearMeta();
    trackList_->restoreCodes();
    wasEdited_ = true;
    stampCustomTags();
    Q_EMIT metaReplaced();
}

bool ShownDisc::hasCurrentCustomTags() const
{
    return settings_.profile().queryString(L"CustomTags") == trackList_->stampedTags;
}

void ShownDisc::stampCustomTags()
{
    if (trackList_) {
        removeCustomTags(*trackList_, trackList_->stampedTags);
        trackList_->stampedTags = settings_.profile().queryString(L"CustomTags");
        trackList_->stampCustomMetaWithProfile(settings_.profile().profileName());
    }
    updateFixedMetaValues();
}

void ShownDisc::updateFixedMetaValues()
{
    if (trackList_)
        trackList_->updateMetaReadyForRipProfile(settings_.profile().profileName());
    reloadTags();
}

void ShownDisc::reloadTags()
{
    for (TrackInfo &track : tracks_)
        track.readTags();
    Q_EMIT metaChanged();
    refreshOutputs();
}

// Completes a disc that was edited before its entry in the cache was read.
static void addCached(CDDATrackList &copy, const DiscMetadata &beforeCache, const PendingCacheSave &save)
{
    std::optional<DiscMetadata> cached = LoadCachedMetadata(copy.discRecord(), &save);
    if (!cached)
        return;
    applyDiscChanges(beforeCache, copy.metadata(), *cached);
    copy.restoreRipResults(cached->Tracks);
    copy.setMetadata(std::move(*cached));
}

static void writeToCache(const CDDATrackList &copy, const KillSwitch &killSwitch, bool isStillTyping)
{
    removeCustomTags(copy, copy.stampedTags);   // the next rip may use another profile
    static std::mutex writeMutex;
    const std::lock_guard lock(writeMutex);
    if (!killSwitch.die() && !copy.saveMeta() && !isStillTyping)
        AlertUser(L"The titles of the disc could not be stored: " + GetLastErrorText());
}

// Writing a large cache takes some time. If two writes for the same disc are pending, only the newer one may
// take effect.
void ShownDisc::saveMeta(bool isStillTyping)
{
    if (!trackList_ || !hasUnsavedMetadata_)
        return;
    hasUnsavedMetadata_ = isStillTyping;
    if (lastSaved_.lock() == trackList_)
        lastSaveKillSwitch_->setDie(true);
    lastSaved_ = trackList_;
    lastSaveKillSwitch_ = std::make_shared<KillSwitch>();
    const CDDATrackList::Pointer copy = trackList_->copyForMetaOps();
    for (size_t i = 0; i < copy->tracks().size(); ++i) {
        const STCDTrack &track = trackList_->tracks()[i]->theTrack;
        if (track.Status == TrackStatus::Queued || IsBeingRead(track.Status))   // it still has its old file
            copy->tracks()[i]->theTrack.RestoreRipResults(track.EarlierResults);
    }
    runInBackground([copy, isStillTyping, killSwitch = lastSaveKillSwitch_, beforeCache = beforeCache_,
                     pending = std::make_shared<PendingCacheSave>(copy->discRecord())] {
        const KL::noAbortScope alsoWhenClosing;
        if (beforeCache)
            addCached(*copy, *beforeCache, *pending);
        writeToCache(*copy, *killSwitch, isStillTyping);
    });
}

void ShownDisc::saveFaults()
{
    for (STCDTrack *track : trackList_->trackRecords()) {
        if (track->Status == TrackStatus::Error)   // only the end of the rip tells which files are missing
            track->MetaData.SetValue(L"_RipError", L"1");
        track->AddLastCRCToTags();
    }
    hasUnsavedMetadata_ = true;
    saveMeta(true);   // as while typing: the end of the rip saves again
}

void ShownDisc::saveRipped(CDDATrackList &disc, const std::vector<ZKTMultiEncEntry> &outputs)
{
    addRipResults(disc, outputs);
    writeToCache(*disc.copyForMetaOps(), {}, false);
}

bool ShownDisc::hasAlbumOrArtist() const
{
    return std::ranges::any_of(tracks_, [](const TrackInfo &track) {
        return !track.tags.GetValue(L"Album").IsEmpty() || !track.tags.GetValue(L"Artist").IsEmpty();
    });
}

// Whether an artist was typed for some tracks only, and none for the album.
bool ShownDisc::lacksArtists() const
{
    size_t missing = 0;
    const std::vector<size_t> tracks = withoutExtraTracks(allTracks());
    for (const size_t index : tracks) {
        const NTag &tags = tracks_[index].tags;
        if (!tags.GetValue(L"Album Artist").IsEmpty())
            return false;
        missing += tags.GetValue(L"Artist").IsEmpty();
    }
    return missing > 0 && missing < tracks.size();
}

// Returns the artist whose folder the album belongs to if no track has an album artist.
XStr ShownDisc::artistForNaming() const
{
    if (lacksArtists())
        return L"Various Artists";
    XStrList artists;
    for (const TrackInfo &track : tracks_) {
        if (track.tags.IsCompilation() || !track.tags.GetValue(L"Album Artist").IsEmpty())
            return {};
        artists.Add(track.tags.GetValue(L"Artist"));
    }
    if (!trackList_->ripAsOne())
        return CommonArtist(artists);
    // A range belongs to its album, unless its artist was changed to another one.
    artists.Add(trackList_->artistOfDisc);
    const XStr artist = CommonArtist(artists);
    return artist.IsEmpty() ? artists[0] : artist;
}

QXMediaFileInfo ShownDisc::infoForNaming(size_t index, bool isForName) const
{
    const TrackInfo &track = tracks_[index];
    NTag tags = track.tags;
    if (STInternalTag *const year = tags.Find(L"Year"); year && settings_.profile().tagOptYearNoDate())
        year->Value = YearWithoutDate(year->Value);
    tags.Add(L"unique", XStr::FromUInt64(discUnique_ * 1000 + static_cast<uint64_t>(track.number % 1000)));
    tags.Add(L"discunique", XStr::FromUInt64(discUnique_));
    if (trackList_) {
        const XStr id = XStr::Hex32(ComputeCDDBDiscId(trackList_->metaCDTOCs().CDTocRawLBA));
        tags.Add(L"cddb_id", id);
        const bool hasAlbum = std::ranges::any_of(
            tracks_, [](const TrackInfo &other) { return !other.tags.GetValue(L"Album").IsEmpty(); });
        if (isForName && !hasAlbum && (!hasAlbumOrArtist() || lacksArtists()))
            tags.SetValue(L"Album", L"Unknown Disc " + id);
        if (const XStr artist = isForName ? artistForNaming() : XStr(); !artist.IsEmpty())
            tags.SetValue(L"Album Artist", artist);
    }
    return QXMediaFileInfo::cddaInfoWithLengthFrames(track.record->frames(), tags);
}

// Returns the size of the pictures that a rip writes into each file of the track. Larger ones are shrunk.
static int64_t writtenPictureSize(const STCDTrack &track, const RipSettings &rip)
{
    return track.MetaData.Read([&](const NTag &tags) {
        int64_t size = 0;
        for (const STInternalTag &element : tags.Tags)
            if (IsAlbumArtName(element.Name))
                size += std::min(std::ssize(element.Data), std::ptrdiff_t{1024} * rip.AlbumArtResizeKB);
        return size;
    });
}

void ShownDisc::refreshOutputs()
{
    ++outputsGeneration_;
    if (!trackList_) {
        hasRemainingFiles_ = false;
        return Q_EMIT outputsChanged();
    }
    const XRegistrySnapshot settings;
    const CDRipperProfile &profile = settings_.profile();
    const std::vector<ZKTMultiEncEntry> outputs = profile.outputs();
    if (outputs.empty())
        hasRemainingFiles_ = false;
    const RipSettings rip = RipSettings::Load(profile.registryKey(), trackList_->drive());
    // An image has one cover for all tracks.
    const bool writesPictures = !rip.DisableTagWriting && !profile.writesImage() &&
                                ChosenTagElements(rip.WriteTagElements).Find(L"Album Art");
    std::vector<QXMediaFileInfo> infos;
    for (const size_t index : allTracks()) {
        infos.push_back(infoForNaming(index));
        if (writesPictures)
            infos.back().pictureSize = writtenPictureSize(tracks_[index].record->theTrack, rip);
        tracks_[index].estimatedSize = 0;
        tracks_[index].fileName.Clear();
        tracks_[index].fileNameExists = false;
    }
    for (const ZKTMultiEncEntry &output : outputs) {
        if (!output.encoderDesc() || tracks_.empty())
            continue;
        QXEncoderInstance encoder(output.encoder);
        for (const size_t index : audioTracks())
            tracks_[index].estimatedSize += output.estimateSize(encoder, infos[index]);
        if (&output == &outputs.front())
            updateFileNames(output, infos);
    }
    Q_EMIT outputsChanged();
}

void ShownDisc::updateFileNames(ZKTMultiEncEntry output, const std::vector<QXMediaFileInfo> &infos)
{
    const bool writesFiles = output.encoderDesc()->outputsFiles;
    const bool isOnlyFormat = settings_.profile().outputs().size() == 1;
    std::map<size_t, XStr> names;
    std::map<size_t, std::vector<RippedFile>> earlier;
    for (const size_t index : audioTracks()) {
        names[index] = tracks_[index].fileName =
            writesFiles ? output.fileNaming.subPathForSource({}, &infos[index]).value_or(XStr())
                        : output.encoder;
        if (isOnlyFormat)
            earlier[index] = trackList_->rippedFilesOf(*trackList_->tracks()[index]);
    }
    if (!writesFiles) {
        hasRemainingFiles_ = false;
        return;
    }
    // This runs in the background, because the folder may be on a disk in standby.
    runInBackground(this, [this, output, names, earlier,
                           files = isOnlyFormat ? trackList_->rippedFiles : std::vector<RippedFile>(),
                           generation = outputsGeneration_]() mutable {
        bool hasRemaining = false;
        std::set<XStr> newPaths, folders;   // folders: of new files
        auto &destination = output.fileNaming.destination;
        std::erase_if(names, [&](const auto &named) {
            if (named.second.IsEmpty() || !destination || !destination->resolve())
                return true;
            const auto path =
                output.fileNaming.fullPathForSubPath(named.second, {}, output.outputExtension());
            if (!path)
                return true;
            newPaths.insert(*path);
            if (FileExists(*path))
                return false;
            folders.insert(GetParentFolder(*path));
            hasRemaining |= std::ranges::any_of(earlier[named.first], [&](const RippedFile &old) {
                // A rip may just have given the file this name.
                return old.Path != *path && GetParentFolder(*path) == GetParentFolder(old.Path) &&
                       FileExists(old.Path);
            });
            return true;
        });
        hasRemaining = hasRemaining || std::ranges::any_of(folders, [&](const XStr &folder) {
                           return hasRenamedFile(folder, files, newPaths);
                       });
        return [this, names, hasRemaining, generation] {
            if (generation != outputsGeneration_ ||
                (std::exchange(hasRemainingFiles_, hasRemaining) == hasRemaining && names.empty()))
                return;
            for (const auto &[index, name] : names)
                tracks_[index].fileNameExists = true;
            Q_EMIT outputsChanged();
        };
    });
}

void ShownDisc::refreshRipState()
{
    for (const size_t index : allTracks()) {
        if (!trackList_->tracks()[index]->refreshRipState())
            continue;
        tracks_[index].readProgress();
        tracks_[index].readTags();
        Q_EMIT ripStateChanged(index);
    }
}

void ShownDisc::showPlaying(size_t index, std::optional<int32_t> progress)
{
    TrackInfo &track = tracks_[index];
    track.readProgress();
    if (progress) {
        track.status = TrackStatus::Playing;
        track.ripDone = *progress;
    }
    Q_EMIT ripStateChanged(index);
}
