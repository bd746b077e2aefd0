#pragma once

#include "core/text/text.h"

#include <optional>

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
