#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <array>
#include <optional>
#include <span>

// The bands of the Graphic Equalizer, in tenths of a decibel.
struct Equalizer {
    static constexpr int BandCount = 18;
    static constexpr int MaxGain = 120;

    std::array<int, BandCount> gains = {};

    static double centerFrequency(int band);       // in Hz
    static Equalizer fromText(const XStr &text);   // all gains are 0 if the text doesn't have all bands
    XStr toText() const;
    static std::optional<Equalizer> fromPresetFile(const XMem &bytes);   // ".deq"
    XMem toPresetFile() const;

    // Smooths the two bands on each side of the one that was changed.
    void smoothAround(int band);

    bool operator==(const Equalizer &) const = default;
};

struct EqualizerPreset {
    const char *name;
    Equalizer bands;
};
std::span<const EqualizerPreset> equalizerPresets();
