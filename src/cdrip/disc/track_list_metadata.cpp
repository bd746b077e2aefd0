// The functions of the disc model for titles, artists and pictures.

#include "cdrip/disc/track_list.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "metadata/cache.h"
#include "tags/common_names.h"

#include <algorithm>
#include <utility>

namespace
{

// Sets a field, or removes it if the value is empty. Returns whether that changed anything.
bool Update(NTag &tags, std::wstring_view name, const XStr &value)
{
    if (value.IsEmpty())
        return tags.RemoveByName(name);
    if (tags.GetValue(name) == value)
        return false;
    tags.SetValue(name, value);
    return true;
}

bool IsMeasured(const STInternalTag &tag)
{
    return IsMeasuredField(tag.Name);
}

}   // namespace

DiscRecord CDDATrackList::discRecord() const
{
    DiscRecord record{tocs_, {}, upc_, cdText_};
    for (const auto &track : tracks_) {
        const auto code = isrc_.find(track->number());
        record.Tracks.push_back(
            {track->number(), !track->isAudio(), code == isrc_.end() ? XStr() : code->second});
    }
    return record;
}

DiscMetadata CDDATrackList::metadata() const
{
    DiscMetadata metadata{{},          metaSource,      trackNumberOffset, providerResults,
                          lacksCover,  lacksBestTitles, lacksLookup,       rippedFiles,
                          missingFiles};
    for (const auto &track : tracks_)
        metadata.Tracks.push_back(track->theTrack.MetaData.Get());
    return metadata;
}

DiscMetadata CDDATrackList::takeMetadata()
{
    STIntelMetas results = std::exchange(providerResults, {});
    DiscMetadata metadata{{},          metaSource,      trackNumberOffset, std::move(results),
                          lacksCover,  lacksBestTitles, lacksLookup,       rippedFiles,
                          missingFiles};
    for (const auto &track : tracks_)
        metadata.Tracks.push_back(
            track->theTrack.MetaData.Edit([](NTag &tags) { return std::exchange(tags, {}); }));
    return metadata;
}

void CDDATrackList::setMetadata(DiscMetadata metadata)
{
    if (metadata.Tracks.size() != tracks_.size())
        return;
    metaSource = std::move(metadata.Source);
    trackNumberOffset = metadata.TrackNumberOffset;
    providerResults = std::move(metadata.Candidates);
    lacksCover = metadata.LacksCover;
    lacksBestTitles = metadata.LacksBestTitles;
    lacksLookup = metadata.LacksLookup;
    if (!metadata.RippedFiles.empty())
        rippedFiles = std::move(metadata.RippedFiles);
    if (!metadata.MissingFiles.empty())
        missingFiles = std::move(metadata.MissingFiles);
    for (size_t i = 0; i < tracks_.size(); ++i) {
        NTag &next = metadata.Tracks[i];
        std::erase_if(next.Tags, IsMeasured);
        tracks_[i]->theTrack.MetaData.Edit([&](NTag &tags) {
            std::ranges::copy_if(tags.Tags, std::back_inserter(next.Tags), IsMeasured);
            tags = std::move(next);
        });
    }
}

std::vector<RippedFile> CDDATrackList::rippedFilesOf(const CDDATrack &track) const
{
    std::vector<RippedFile> files;
    std::ranges::copy_if(rippedFiles, std::back_inserter(files),
                         [&](const RippedFile &file) { return file.TrackNumber == track.number(); });
    return files;
}

void CDDATrackList::addRecoveredFiles(const std::vector<RippedFile> &files)
{
    for (const RippedFile &file : files) {
        std::erase_if(rippedFiles, [&](const RippedFile &old) { return old.Path == file.Path; });
        std::erase_if(missingFiles, [&](const RippedFile &old) {
            return old.TrackNumber == file.TrackNumber &&
                   GetParentFolder(old.Path) == GetParentFolder(file.Path) &&
                   GetFileExtension(old.Path) == GetFileExtension(file.Path);
        });
        // Since the interruption, the track may have been ripped again under another name.
        const auto isOlder = [&](const RippedFile &other) { return other.Time <= file.Time; };
        rippedFiles.insert(std::ranges::find_if(rippedFiles, isOlder), file);
        const auto track = std::ranges::find(tracks_, file.TrackNumber, &CDDATrack::number);
        if (track == tracks_.end() ||
            std::ranges::count(missingFiles, file.TrackNumber, &RippedFile::TrackNumber) > 0)
            continue;
        STCDTrack &record = (*track)->theTrack;
        if (record.Status == TrackStatus::Error || record.WasLeftOut())
            record.ShowFile(file);
    }
}

// Uses the first regular audio track.
bool CDDATrackList::isThisCDCompilation() const
{
    for (const auto &track : tracks_)
        if (track->isAudio() && track->number() != 0)
            return IsFlagSet(track->field(L"compilation"));
    return false;
}

bool CDDATrackList::isMetaBlank() const
{
    return std::ranges::all_of(tracks_,
                               [](const auto &track) { return IsDefaultTitle(track->field(L"title")); });
}

bool CDDATrackList::shouldAutoGetMeta() const
{
    return isMetaBlank() || metaSource == MetaProvider::CDText;
}

void CDDATrackList::onMetaUserEdited()
{
    if (metaSource.IsEmpty())
        metaSource = L"User";
}

void CDDATrackList::clearMeta()
{
    DiscMetadata blank = metadata();
    blank.Tracks.assign(tracks_.size(), {});
    blank.LacksCover = blank.LacksBestTitles = false;
    setMetadata(std::move(blank));
    updateMetaReadyForRipProfile({});
}

bool CDDATrackList::saveMeta() const
{
    return ripAsOne_ || SaveCachedMetadata(discRecord(), metadata());
}

void CDDATrackList::restoreRipResults(const TrackTags &cached)
{
    for (size_t i = 0; i < cached.size(); ++i)
        tracks_[i]->theTrack.RestoreRipResults(cached[i]);
}

bool CDDATrackList::updateMetaReadyForRipProfile(const XStr &profileName)
{
    // On a disc that starts with a data track, the last of four audio tracks is number 5.
    const auto last = std::ranges::find_if(tracks_.rbegin(), tracks_.rend(), &CDDATrack::isAudio);
    const int count = last == tracks_.rend() ? 0 : (*last)->number();
    const XStr compilation = isThisCDCompilation() ? L"1" : L"";
    bool changed = false;
    for (const auto &track : tracks_) {
        const XStr number = XStr::FromInt64(int64_t{track->number()} + trackNumberOffset);
        track->theTrack.MetaData.Edit([&](NTag &tags) {
            if (tags.GetValue(L"Title").IsEmpty())
                changed |= Update(tags, L"Title", track->theTrack.Name());
            changed |=
                Update(tags, L"Track", trackNumberOffset ? number : XStr::Printf(L"%s/%d", number, count));
            changed |= Update(tags, L"Profile", profileName);
            changed |= Update(tags, L"Compilation", compilation);
        });
    }
    return changed;
}

void CDDATrackList::stampCustomMetaWithProfile(const XStr &profileName)
{
    const XStr custom =
        XRegistry::GetString(L"CustomTags", SettingsHive, GetRipperProfileKey(profileName).c_str());
    for (const XStr &item : XStrList(custom, L"\r")) {
        const int64_t equals = item.FindChar(L'=');
        if (equals == 0)
            continue;
        const XStr name = item.Left(equals - 1);
        for (const auto &track : tracks_) {
            track->theTrack.MetaData.Edit([&](NTag &tags) {
                if (tags.Contains(EditedMark(name)))
                    return;
                tags.RemoveByName(name);
                tags.Add(name, item.Mid(equals + 1));
            });
        }
    }
}

MetaLookupResult CDDATrackList::getMetaWith(const MetaLookupSpec &spec, const MetaLookupStatus &status,
                                            const XEvent *abort)
{
    if (ripAsOne_)   // providers only know whole discs
        return {};
    DiscMetadata found = metadata();
    // The profile's values would otherwise be kept instead of those that the user typed when the disc was
    // last inserted.
    for (const XStr &item : XStrList(stampedTags, L"\r"))
        for (NTag &tags : found.Tracks)
            if (const XStr name = item.Left(item.FindChar(L'=') - 1); !tags.Contains(EditedMark(name)))
                tags.RemoveByName(name);
    MetaLookupResult result = clMetaData::Lookup(discRecord(), spec, found, status, abort);
    if (result.Found)
        setMetadata(std::move(found));
    return result;
}
