#pragma once

#include "effects/bases/rendered_audio.h"

// The modes of "Volume Normalize" with a variable gain.

struct NormalizeSettings {
    double MaxFactor;
    double Offset;      // an additional factor
    double Reference;   // LUFS
    int64_t WindowMs;   // at least three seconds
};

// Adjusts the gain so that the peak in a window around each sample reaches full scale. Audio that is not
// longer than the window stays unchanged.
void AdaptGainToPeaks(RenderedAudio &audio, const NormalizeSettings &settings);
// Adjusts the gain so that the window that starts at each second has the reference loudness.
void AdaptGainToLoudness(RenderedAudio &audio, const NormalizeSettings &settings);
