#pragma once

#include "core/text/text.h"

#include <optional>
#include <vector>

// Some seconds of a file's audio at a very low sample rate. This is enough to recognise a song in another
// format, at another volume or sample rate, if it has no tags.
class AudioExcerpt
{
public:
    static constexpr int64_t LengthMs = 15000;

    AudioExcerpt(const XStr &path, int64_t startMs, int64_t lengthMs = LengthMs);

    // Encoders may shift the audio a little. Another copy of a song can begin some seconds later.
    static constexpr int64_t EncoderShiftMs = 100, CopyShiftMs = 7500;

    // Returns nothing if one of the files can't be decoded, or has too little audio to compare.
    std::optional<bool> IsSameAudio(const AudioExcerpt &other, int64_t maxShiftMs = EncoderShiftMs) const;
    // Compares only how loud the audio is from moment to moment. This is similar even if the speed differs a
    // little, as between a record and a CD. But it can be so in other music with the same beat, too.
    bool HasSimilarLevels(const AudioExcerpt &other) const;
    // Returns how much of it is silent, but not in the whole audio.
    int64_t GapMs(const AudioExcerpt &whole) const;

private:
    std::vector<float> samples_;
};
