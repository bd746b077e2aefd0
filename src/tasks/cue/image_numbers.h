#pragma once

#include "tasks/cue/collected_track.h"

#include <map>
#include <vector>

struct CueSheet;

// Chooses between the names "Album.flac", "Album (2).flac" … for images of discs with equal names. An image
// that exists from an earlier run is recognised by its contents, so each disc gets its own one again.
class CueImageNumbers
{
public:
    // path is that of an image without a number. The length is 0 if an effect changes the track. Returns the
    // path for the disc of this track: tracks can have different artists, but the image is named after the
    // first one.
    XStr Add(const XStr &path, const CollectedTrack &track, int64_t lengthMs);
    // Returns the path with the number. Call this when all tracks are known, since some may have changed
    // since the image was made. A disc whose tags were changed in between has no number.
    XStr FindPath(const XStr &path, const CollectedTrack &track);

private:
    enum class Owner { ThisDisc, OtherDisc, Unknown };
    // What a track has in common with one of an image. Possible: it has the title, and the audio can't tell.
    enum class Match : char { None, OnlyTitle, Possible, Audio };
    struct Track {
        int64_t Number;
        XStr Title, Performer, Source;
        int64_t LengthMs;
    };
    struct Disc {
        XStr Path;
        bool KeepsSound;   // false: an effect changes it, so that only the titles tell discs apart
        std::vector<Track> Tracks = {};
        int Number = 0;   // 0: none yet
    };
    static Match FindTrack(const Track &track, const CueSheet &sheet, bool keepsSound);
    static bool HasSameProportions(const Disc &disc, const CueSheet &sheet);
    static Owner FindOwner(const XStr &sheetPath, const Disc &disc);
    int Choose(const Disc &disc) const;

    std::map<XMem, Disc> discs_;
};
