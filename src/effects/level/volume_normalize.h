#pragma once

#include "effects/bases/file_effect.h"

#include <optional>

// "Volume Normalize": brings a whole track to a level, by its peak, its ReplayGain or its EBU R128 loudness,
// by a fixed gain, or by one that follows the music.
class clDSP_VolumeNormalize : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    // What brings the audio to the level of each mode.
    double PeakFactor(RenderedAudio &audio) const;
    std::optional<double> ReplayGainFactor(RenderedAudio &audio) const;
    double LoudnessFactor(RenderedAudio &audio, double reference) const;
};
