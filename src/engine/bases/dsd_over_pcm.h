#pragma once

#include "core/text/text.h"

#include <optional>

// DSD embedded in PCM (DoP): two bytes of a channel, the first sample in the highest bit, and a marker make
// one sample of 24 bits. The markers alternate from frame to frame; they tell a converter that this is no
// audio.

template <class ByteOf>   // gives a byte by its number in time and its channel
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

// Whether a decoder shall embed DSD or make audio of it.
class DoPChoice
{
public:
    // Takes the module properties that decide: "ForceDOP", "ForceNoneDOP" and "Checksumming", which needs the
    // bits.
    void Set(std::wstring_view property);
    // Without them the user's setting counts.
    bool IsChosen(const wchar_t *settingsPath, bool ignoreSettings) const;
    // Why converters would not understand DSD of that rate; empty when they do, or none will get it.
    XStr FindObstacle(uint32_t sampleRate) const;

private:
    std::optional<bool> forced_;
    bool isChecksumming_ = false;
};
