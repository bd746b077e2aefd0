#include "ui/pages/tables/effects/equalizer.h"

#include "core/text/string_list.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{

// The file format is little-endian, like all supported platforms.
struct PresetFile {
    int32_t hasTenBands;
    int32_t reserved;
    int32_t gains[Equalizer::BandCount];
    int32_t reservedAtEnd[2];
};
static_assert(sizeof(PresetFile) == 88);

constexpr EqualizerPreset Presets[] = {
    {"Classical", {{0, 0, 0, 0, 0, 0, -30, -60, -90, -100}}},
    {"Concert Hall", {{0, 60, 60, 20, 0, -25, -40, -40, -10}}},
    {"Dance", {{10, 45, 40, 30, 0, -15, -30, -15, -30, -15}}},
    {"Pop", {{6, 40, 55, 50}}},
    {"Rock", {{30, 110, 75, 0, -25, 0, 20, 30, 30}}},
    {"Super Bass", {{40, 90, 90, 60}}},
    {"Super Treble", {{0, 0, 0, 0, 20, 40, 60, 90, 120, 120, 60}}},
};

}   // namespace

std::span<const EqualizerPreset> equalizerPresets()
{
    return Presets;
}

// The bands are half an octave wide, and the first ends at the note C2.
double Equalizer::centerFrequency(int band)
{
    return 65.406 * std::exp2((band - 0.5) / 2);
}

Equalizer Equalizer::fromText(const XStr &text)
{
    const XStrList numbers(text, L", ");
    Equalizer equalizer;
    for (size_t band = 0; numbers.Count() == BandCount && band < BandCount; ++band)
        equalizer.gains[band] = static_cast<int16_t>(numbers[band].ToInt64());
    return equalizer;
}

XStr Equalizer::toText() const
{
    XStrList numbers;
    for (const int gain : gains)
        numbers.Add(XStr::FromInt64(gain));
    return numbers.Join(L", ");
}

std::optional<Equalizer> Equalizer::fromPresetFile(const XMem &bytes)
{
    PresetFile file;
    if (bytes.size() != sizeof file)
        return {};
    std::memcpy(&file, bytes.data(), sizeof file);
    Equalizer equalizer;
    for (size_t band = 0; band < BandCount; ++band) {
        int64_t gain = file.gains[file.hasTenBands ? band / 2 : band];
        if (file.hasTenBands && band % 2)
            gain += (file.gains[band / 2 + 1] - gain) / 2;
        equalizer.gains[band] = static_cast<int>(std::clamp<int64_t>(gain, -MaxGain, MaxGain));
    }
    return equalizer;
}

XMem Equalizer::toPresetFile() const
{
    PresetFile file = {};
    std::ranges::copy(gains, file.gains);
    XMem bytes(sizeof file);
    std::memcpy(bytes.data(), &file, sizeof file);
    return bytes;
}

void Equalizer::smoothAround(int band)
{
    for (const int direction : {1, -1})
        for (const int distance : {1, 2})
            if (const int at = band + direction * distance; at >= 1 && at < BandCount - 1)
                gains[at] = (gains[at - 1] + gains[at] + gains[at + 1]) / 3;
}
