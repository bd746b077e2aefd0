#include "tasks/cue/image_numbers.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "engine/queries/audio_excerpt.h"
#include "tasks/cue/cue_sheet.h"

#include <algorithm>

namespace
{

enum class Owner { ThisDisc, OtherDisc, Unknown };

// Finds out whether an image with this CUE sheet was made from the disc of the track. Equal titles don't
// decide if the audio differs: an effect may have changed it, or it is another recording.
Owner FindOwner(const XStr &sheetPath, const CollectedTrack &track, int64_t lengthMs)
{
    constexpr int64_t toleranceMs = 500;
    const CueSheet sheet = ReadCueSheet(sheetPath);
    const auto entry = std::ranges::find(sheet.Tracks, track.Number, &CueSheet::Track::Number);
    if (entry == sheet.Tracks.end() || sheet.Files.IsEmpty())
        return Owner::Unknown;
    const bool hasSameTitle =
        entry->Title == CueTitle(track.Tags, track.Number) && entry->Performer == CuePerformer(track.Tags);
    const auto next = std::next(entry);
    if (hasSameTitle && next != sheet.Tracks.end() &&
        std::abs(next->StartMs - entry->StartMs - lengthMs) <= toleranceMs)
        return Owner::ThisDisc;
    const std::optional<bool> hasSameAudio =
        AudioExcerpt(track.Source, 0).IsSameAudio(AudioExcerpt(sheet.Files[0], entry->StartMs));
    if (hasSameAudio.value_or(hasSameTitle))
        return Owner::ThisDisc;
    return hasSameTitle ? Owner::Unknown : Owner::OtherDisc;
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
