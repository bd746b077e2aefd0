#pragma once

#include "core/text/text.h"

#include <cstdint>
#include <optional>
#include <span>

// DSD over PCM (DoP): a sample of 24 bits consists of a marker byte and two bytes of DSD, the first DSD
// sample in the highest bit. The marker alternates from frame to frame, by which D/A converters recognise
// DoP.

template <class ByteOf>   // returns a byte by its position and channel
void EmbedDSD(size_t frames, size_t channels, const ByteOf &byteOf, uint8_t *to)
{
    constexpr uint8_t markers[] = {0x05, 0xFA};
    for (size_t frame = 0; frame < frames; ++frame)
        for (size_t channel = 0; channel < channels; ++channel) {
            *to++ = static_cast<uint8_t>(byteOf(2 * frame + 1, channel));
            *to++ = static_cast<uint8_t>(byteOf(2 * frame, channel));
            *to++ = markers[frame % 2];
        }
}

// Returns whether all samples still have their markers. Effects that calculate with the samples destroy them.
inline bool HasDoPMarkers(std::span<const uint8_t> samples)
{
    for (size_t i = 2; i < samples.size(); i += 3)
        if (samples[i] != 0x05 && samples[i] != 0xFA)
            return false;
    return true;
}

// Decides whether a decoder outputs DoP or converts DSD to PCM.
class DoPChoice
{
public:
    // Handles the properties "ForceDOP", "ForceNoneDOP" and "Checksumming", which needs the unchanged bits.
    void Set(std::wstring_view property);
    // Without these properties, the user's setting decides.
    bool IsChosen(const wchar_t *settingsPath, bool ignoreSettings) const;
    // Why DoP can't be used at this rate; empty if it can. Ask only if DoP is chosen.
    XStr GetRateWarning(uint32_t sampleRate) const;

private:
    std::optional<bool> forced_;
    bool isChecksumming_ = false;
};
