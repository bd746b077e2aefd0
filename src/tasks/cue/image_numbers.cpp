#include "tasks/cue/image_numbers.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/threads/parallel.h"
#include "engine/queries/audio_excerpt.h"
#include "engine/queries/media_file_info.h"
#include "tags/playlists/cue_sheet.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

XStr CueImageNumbers::Add(const XStr &path, const CollectedTrack &track, int64_t lengthMs)
{
    Disc &disc = discs_.try_emplace(DiscOf(track), Disc{path, lengthMs > 0}).first->second;
    disc.Tracks.push_back(
        {track.Number, CueTitle(track.Tags, track.Number), CuePerformer(track.Tags), track.Source, lengthMs});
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

// Compares at most two tracks of the image, since all tracks of an audio book can have the same title.
CueImageNumbers::Match CueImageNumbers::FindTrack(const Track &track, const CueSheet &sheet, bool keepsSound)
{
    const auto isNumber = [&](const CueSheet::Track &entry) { return entry.Number == track.Number; };
    const auto isTitle = [&](const CueSheet::Track &entry) {
        return entry.Title == track.Title && entry.Performer == track.Performer;
    };
    const auto byNumber = std::ranges::find_if(sheet.Tracks, isNumber), end = sheet.Tracks.end();
    const auto byTitle =
        byNumber != end && isTitle(*byNumber) ? byNumber : std::ranges::find_if(sheet.Tracks, isTitle);
    Match best = Match::None;
    for (const auto entry : std::set{byNumber, byTitle}) {
        if (entry == end)
            continue;
        const int64_t endMs = entry + 1 != end ? entry[1].StartMs : INT64_MAX,
                      lengthMs = std::clamp<int64_t>(endMs - entry->StartMs, 0, AudioExcerpt::LengthMs);
        const AudioExcerpt source(track.Source, 0, lengthMs), image(sheet.Files[0], entry->StartMs, lengthMs);
        const std::optional<bool> isSameAudio = source.IsSameAudio(image, AudioExcerpt::CopyShiftMs);
        if (isSameAudio == true)
            return Match::Audio;
        // A record and a CD never run at exactly the same speed, so their waveforms differ.
        const bool mayBeSame = !keepsSound || !isSameAudio || source.HasSimilarLevels(image);
        if (entry == byTitle)
            best = mayBeSame ? Match::Possible : Match::OnlyTitle;
    }
    return best;
}

// Returns whether the tracks of the disc and the image have the same proportions. An effect can change their
// sound beyond recognition, and their speed, but not these. If all tracks are equally long, as in many audio
// books, they prove nothing.
bool CueImageNumbers::HasSameProportions(const Disc &disc, const CueSheet &sheet)
{
    constexpr double toleranceMs = 200;
    std::vector<double> lengths, imageLengths;
    const int64_t imageMs = QXMediaFileInfo::readLiteInfoFromFile(sheet.Files[0]).lengthMS();
    for (auto entry = sheet.Tracks.begin(); entry != sheet.Tracks.end(); ++entry) {
        const auto track = std::ranges::find(disc.Tracks, entry->Number, &Track::Number);
        if (track == disc.Tracks.end())
            return false;
        const int64_t endMs = entry + 1 != sheet.Tracks.end() ? entry[1].StartMs : imageMs;
        lengths.push_back(static_cast<double>(track->LengthMs));
        imageLengths.push_back(static_cast<double>(endMs - entry->StartMs));
    }
    const double speed = std::accumulate(lengths.begin(), lengths.end(), 0.0) /
                         std::accumulate(imageLengths.begin(), imageLengths.end(), 0.0);
    const auto isSame = [&](double length, double imageLength) {
        return std::abs(length - imageLength * speed) <= toleranceMs;
    };
    const auto [shortest, longest] = std::ranges::minmax(lengths);
    return lengths.size() == disc.Tracks.size() && longest - shortest > 2 * toleranceMs &&
           std::ranges::equal(lengths, imageLengths, isSame);
}

// Finds out whether an image with this CUE sheet was made from the disc. Songs can have got other tags since,
// or been replaced by better copies. But a single and its album can have the same name and first song, so
// half of the tracks of both must match.
CueImageNumbers::Owner CueImageNumbers::FindOwner(const XStr &sheetPath, const Disc &disc)
{
    const CueSheet sheet = ReadCueSheet(sheetPath);
    if (sheet.Files.IsEmpty())
        return Owner::Unknown;
    std::vector<Match> matches(disc.Tracks.size());
    ForEachInParallel(matches.size(), [&](size_t i) {   // decoding takes a while
        matches[i] = FindTrack(disc.Tracks[i], sheet, disc.KeepsSound);
    });
    const auto isHalf = [&](Match least) {
        const auto count = std::ranges::count_if(matches, [&](Match match) { return match >= least; });
        return count * 2 >= std::ssize(matches) && count * 2 >= std::ssize(sheet.Tracks);
    };
    // Two singles can share one of two songs.
    const bool hasOtherSongs =
        disc.KeepsSound && std::ranges::count(matches, Match::None) * 2 >= std::ssize(matches);
    if (hasOtherSongs ||
        (!isHalf(Match::Possible) && !(isHalf(Match::OnlyTitle) && HasSameProportions(disc, sheet))))
        return Owner::OtherDisc;
    return isHalf(Match::Audio) ? Owner::ThisDisc : Owner::Unknown;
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
