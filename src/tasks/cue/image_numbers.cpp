#include "tasks/cue/image_numbers.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "engine/queries/audio_excerpt.h"
#include "tags/playlists/cue_sheet.h"

#include <algorithm>

XStr CueImageNumbers::Add(const XStr &path, const CollectedTrack &track, bool keepsSound)
{
    Disc &disc = discs_.try_emplace(DiscOf(track), Disc{path, keepsSound}).first->second;
    disc.Tracks.push_back(
        {track.Number, CueTitle(track.Tags, track.Number), CuePerformer(track.Tags), track.Source});
    return disc.Path;
}

XStr CueImageNumbers::FindPath(const XStr &path, const CollectedTrack &track)
{
    const auto found = discs_.find(DiscOf(track));
    if (found == discs_.end())
        return path;
    Disc &disc = found->second;
    if (!disc.Number)
        disc.Number = Choose(disc);
    return MakeNumberedPath(disc.Path, disc.Number);
}

// Finds out whether an image with this CUE sheet was made from the disc. Songs can have got other tags since,
// or been replaced by better copies, and discs can have equal titles. So the audio decides if it can be
// compared, and half of the tracks are enough.
CueImageNumbers::Owner CueImageNumbers::FindOwner(const XStr &sheetPath, const Disc &disc)
{
    const CueSheet sheet = ReadCueSheet(sheetPath);
    if (sheet.Files.IsEmpty())
        return Owner::Unknown;
    bool isListed = false, hasSameTitle = false;
    int comparedCount = 0, sameCount = 0;
    for (const Track &track : disc.Tracks) {
        std::optional<bool> isSame;
        for (size_t i = 0; i < sheet.Tracks.size() && isSame != true; ++i) {
            const CueSheet::Track &entry = sheet.Tracks[i];
            const bool isTitle = entry.Title == track.Title && entry.Performer == track.Performer;
            if (entry.Number != track.Number && !isTitle)
                continue;
            isListed = true;
            hasSameTitle = hasSameTitle || isTitle;
            const int64_t endMs = i + 1 < sheet.Tracks.size() ? sheet.Tracks[i + 1].StartMs : INT64_MAX,
                          lengthMs = std::clamp<int64_t>(endMs - entry.StartMs, 0, AudioExcerpt::LengthMs);
            const AudioExcerpt source(track.Source, 0, lengthMs),
                image(sheet.Files[0], entry.StartMs, lengthMs);
            const std::optional<bool> isSameAudio = source.IsSameAudio(image, AudioExcerpt::CopyShiftMs);
            // A record and a CD never run at exactly the same speed, so their waveforms differ.
            const bool mayBeCopy = isSameAudio == false && isTitle && source.HasSimilarLevels(image);
            if (isSameAudio && !mayBeCopy)
                isSame = isSameAudio;
        }
        comparedCount += isSame.has_value();
        sameCount += isSame == true;
        if (sameCount > 0 && sameCount * 2 >= comparedCount)
            return Owner::ThisDisc;
    }
    const bool isOther = isListed && (!hasSameTitle || (comparedCount > 0 && disc.KeepsSound));
    return isOther ? Owner::OtherDisc : Owner::Unknown;
}

int CueImageNumbers::Choose(const Disc &disc) const
{
    const auto isTaken = [&](int number) {
        return std::ranges::any_of(discs_, [&](const auto &other) {
            return other.second.Number == number && other.second.Path == disc.Path;
        });
    };
    int usable = 0;   // the first name that is free, or may belong to this disc
    for (int number = 1;; ++number) {
        const XStr image = MakeNumberedPath(disc.Path, number), sheet = RemoveFileExtension(image) + L".cue";
        const bool exists = FileExists(image) || FileExists(sheet);
        // The first image may have been deleted.
        if (!exists && usable && number > 2)
            return usable;
        if (isTaken(number))
            continue;
        const Owner owner = exists ? FindOwner(sheet, disc) : Owner::Unknown;
        if (owner == Owner::ThisDisc)
            return number;
        if (owner == Owner::Unknown && !usable)
            usable = number;
    }
}
