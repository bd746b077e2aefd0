#pragma once

#include "effects/bases/rendered_audio.h"

// The modes of "Volume Normalize" whose gain follows the music.

struct NormalizeSettings {
    double MaxFactor;
    double Offset;      // a factor on top of the normalising one
    double Reference;   // LUFS
    int64_t WindowMs;   // three seconds or more
};

// Brings the peak of a window around each sample to full scale. Audio no longer than that stays as it is.
void FollowPeaks(RenderedAudio &audio, const NormalizeSettings &settings);
// Brings the loudness of the window that begins with each second to the reference.
void FollowLoudness(RenderedAudio &audio, const NormalizeSettings &settings);
