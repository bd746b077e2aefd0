/*
 * Keeps the channel count and speaker mask of a format consistent, compares them with fixed
 * layouts, and reorders 6.1 samples in place.
 */
#include "audio/speaker_layout.h"

#include <algorithm>
#include <bit>

void StateSpeakers(XWaveFormat &format, uint32_t channelMask)
{
    if (format.IsExtensible() || (format->nChannels > 2 && channelMask != 0 && format.MakeExtensible()))
        format.SetChannelMask(channelMask);
}

void SetUsualChannels(XWaveFormat &format, uint16_t channels)
{
    if (channels == format->nChannels)
        return;
    // SetChannels clears the mask of an extensible format, so the speakers have to be stated after
    // it.
    format.SetChannels(channels);
    StateSpeakers(format, DefaultChannelMask(channels));
}

// If there are side speakers but no rear ones, replaces them by these.
static uint32_t WithSidesAsRear(uint32_t channelMask)
{
    constexpr uint32_t rear = 0x30, sides = 0x600;
    // The side bits 0x600 shifted by 5 are the rear bits 0x30, so 0x60F becomes 0x3F.
    return channelMask & rear ? channelMask : (channelMask & ~sides) | (channelMask & sides) >> 5;
}

bool FitsLayout(const XWaveFormat &audio, uint32_t channelMask)
{
    const int channels = audio->nChannels;
    const bool statesSpeakers = audio.IsExtensible() && std::popcount(audio->dwChannelMask) == channels;
    return std::popcount(channelMask) == channels &&
           (channels <= 2 || !statesSpeakers ||
            WithSidesAsRear(audio->dwChannelMask) == WithSidesAsRear(channelMask));
}

void MoveRearCentre(XAudioBlock &audio, RearCentre place)
{
    constexpr size_t channels = 7, firstMoved = 4;
    const size_t frameBytes = audio.FrameBytes(), sampleBytes = frameBytes / channels;
    const size_t newFirst = place == RearCentre::AfterSides ? firstMoved + 1 : channels - 1;
    uint8_t *const end = audio.Data() + audio.Used;
    // Only the last three channels move: 4 5 6 becomes 5 6 4 for AfterSides and 6 4 5 for
    // BeforeSides. The data must consist of whole frames of seven channels, or the loop would miss
    // its end.
    for (uint8_t *frame = audio.Data(); frame != end; frame += frameBytes)
        std::rotate(frame + firstMoved * sampleBytes, frame + newFirst * sampleBytes, frame + frameBytes);
}
