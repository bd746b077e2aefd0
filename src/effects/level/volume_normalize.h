#pragma once

#include "effects/bases/file_effect.h"

#include <optional>

struct NormalizeSettings;

// The starts of information lines, which the user should see.
constexpr std::wstring_view StaysQuieterMessage =
    L"Its peaks would clip at the target loudness, so it stays quieter by ";
constexpr std::wstring_view DistortedMessage =
    L"Its loudest moments are distorted, since the target loudness makes them ";

// "Volume Normalize": adjusts the level of a whole track by its peak, its ReplayGain or its EBU R128
// loudness, by a fixed gain, or by a variable gain.
class clDSP_VolumeNormalize : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSound || name == Property::ChangesLevel ||
               name == Property::SetsLevel || FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    bool SetLevel(RenderedAudio &audio, const XListElementValue &options) const;
    // Return the factor that brings the audio to the target level of a mode.
    double PeakFactor(RenderedAudio &audio) const;
    std::optional<double> ReplayGainFactor(RenderedAudio &audio, const NormalizeSettings &settings) const;
    double LoudnessFactor(RenderedAudio &audio, const NormalizeSettings &settings) const;
};
