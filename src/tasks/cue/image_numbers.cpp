#include "tasks/cue/image_numbers.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "engine/queries/audio_excerpt.h"
#include "tags/playlists/cue_sheet.h"

#include <algorithm>

namespace
{

enum class Owner { ThisDisc, OtherDisc, Unknown };

// Finds out whether an image with this CUE sheet was made from the disc of the track. Discs can have equal
// titles, so the audio decides if it can be compared. If an effect has changed it, the disc is not
// recognised.
Owner FindOwner(const XStr &sheetPath, const CollectedTrack &track, int64_t lengthMs)
{
    constexpr int64_t toleranceMs = 500;
    const CueSheet sheet = ReadCueSheet(sheetPath);
    const auto entry = std::ranges::find(sheet.Tracks, track.Number, &CueSheet::Track::Number);
    if (entry == sheet.Tracks.end() || sheet.Files.IsEmpty())
        return Owner::Unknown;
    const bool hasSameTitle =
        entry->Title == CueTitle(track.Tags, track.Number) && entry->Performer == CuePerformer(track.Tags);
    const std::optional<bool> hasSameAudio =
        AudioExcerpt(track.Source, 0).IsSameAudio(AudioExcerpt(sheet.Files[0], entry->StartMs));
    if (hasSameAudio)
        return *hasSameAudio ? Owner::ThisDisc : Owner::OtherDisc;
    const auto next = std::next(entry);
    const bool hasSameLength =
        next != sheet.Tracks.end() && std::abs(next->StartMs - entry->StartMs - lengthMs) <= toleranceMs;
    return !hasSameTitle ? Owner::OtherDisc : hasSameLength ? Owner::ThisDisc : Owner::Unknown;
}

}   // namespace

int CueImageNumbers::Find(const XStr &path, const CollectedTrack &track, int64_t lengthMs)
{
    if (!FileExists(track.Source))
        return 1;
    std::map<XMem, int> &discs = numbers_[path];
    const XMem disc = DiscOf(track);
    if (!discs.contains(disc))
        discs[disc] = Choose(path, track, lengthMs, discs);
    return discs[disc];
}

int CueImageNumbers::Choose(const XStr &path, const CollectedTrack &track, int64_t lengthMs,
                            const std::map<XMem, int> &others)
{
    int usable = 0;   // the first name that is free, or may belong to this disc
    for (int number = 1;; ++number) {
        const XStr image = MakeNumberedPath(path, number), sheet = RemoveFileExtension(image) + L".cue";
        const bool exists = FileExists(image) || FileExists(sheet);
        // The first image may have been deleted.
        if (!exists && usable && number > 2)
            return usable;
        if (std::ranges::any_of(others, [=](const auto &other) { return other.second == number; }))
            continue;
        const Owner owner = exists ? FindOwner(sheet, track, lengthMs) : Owner::Unknown;
        if (owner == Owner::ThisDisc)
            return number;
        if (owner == Owner::Unknown && !usable)
            usable = number;
    }
}
