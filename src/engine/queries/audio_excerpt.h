#pragma once

#include "core/text/text.h"

#include <vector>

// The first seconds of a file's audio at a very low sample rate. This is enough to recognise a song in
// another format, at another volume or sample rate, if it has no tags.
class AudioExcerpt
{
public:
    explicit AudioExcerpt(const XStr &path);

    // Returns false if one of the files can't be decoded.
    bool IsSameAudio(const AudioExcerpt &other) const;

private:
    std::vector<float> samples_;
};
