#pragma once

#include "support/module_folder.h"

#include <algorithm>
#include <cstring>
#include <vector>

// What the tests of lossy formats ask about sound in 16-bit samples.

inline std::vector<int16_t> ToSamples(const XMem &bytes)
{
    std::vector<int16_t> samples(bytes.size() / sizeof(int16_t));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(int16_t));
    return samples;
}

// Another decoder found as many samples, and the same up to how it rounds them.
inline void ExpectSameSound(const XMem &ours, const XMem &theirs)
{
    const std::vector<int16_t> a = ToSamples(ours), b = ToSamples(theirs);
    ASSERT_EQ(a.size(), b.size());
    int largest = 0;
    for (size_t i = 0; i < a.size(); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    EXPECT_LE(largest, 1);
}

// Whoever begins in the middle hears what he would have heard there.
inline void ExpectExactSeeking(const ModuleFolder &folder, const std::string &name, size_t frameBytes)
{
    const XMem all = folder.Decode(name);
    const auto frames = static_cast<int64_t>(all.size() / frameBytes);
    const auto part = [&](int64_t first, int64_t end) {
        return XMem(all.begin() + first * static_cast<int64_t>(frameBytes),
                    all.begin() + end * static_cast<int64_t>(frameBytes));
    };
    for (const int64_t first : {int64_t{1}, frames / 7, frames / 2 + 1, frames - 100, frames})
        EXPECT_TRUE(folder.Decode(name, 0, -1, first) == part(first, frames)) << name << " from " << first;
}

// The frame with the loudest sample.
inline int64_t FindClick(const XMem &bytes, int64_t channels)
{
    const std::vector<int16_t> samples = ToSamples(bytes);
    const auto loudest =
        std::ranges::max_element(samples, {}, [](int16_t sample) { return std::abs(int{sample}); });
    return (loudest - samples.begin()) / channels;
}

// The tone of each channel in Hz, as its zero crossings tell it.
inline std::vector<int> FindTones(const XMem &bytes, size_t channels, int rate)
{
    const std::vector<int16_t> samples = ToSamples(bytes);
    const size_t frames = samples.size() / channels;
    std::vector<int> tones;
    for (size_t channel = 0; channel < channels; ++channel) {
        int crossings = 0;
        for (size_t frame = frames / 4; frame < frames * 3 / 4; ++frame)
            crossings +=
                samples[frame * channels + channel] < 0 && samples[(frame + 1) * channels + channel] >= 0;
        tones.push_back(static_cast<int>(crossings * 2.0 * rate / static_cast<double>(frames) + 0.5));
    }
    return tones;
}
