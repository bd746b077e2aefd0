#pragma once

#include "support/module_folder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

// Helpers for the tests of lossy formats. All audio has 16-bit samples.

inline std::vector<int16_t> ToSamples(const XMem &bytes)
{
    std::vector<int16_t> samples(bytes.size() / sizeof(int16_t));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(int16_t));
    return samples;
}

// Expects the same number of samples as from another decoder, and the same values except for rounding.
inline void ExpectSameAudio(const XMem &ours, const XMem &theirs)
{
    const std::vector<int16_t> a = ToSamples(ours), b = ToSamples(theirs);
    ASSERT_EQ(a.size(), b.size());
    int largest = 0;
    for (size_t i = 0; i < a.size(); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    EXPECT_LE(largest, 1);
}

// Expects that decoding from any position gives the same samples as decoding the whole file.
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

// Returns the position of the loudest sample, in frames.
inline int64_t FindLoudestFrame(const XMem &bytes, int64_t channels)
{
    const std::vector<int16_t> samples = ToSamples(bytes);
    const auto loudest =
        std::ranges::max_element(samples, {}, [](int16_t sample) { return std::abs(int{sample}); });
    return (loudest - samples.begin()) / channels;
}

// Returns the frequency of the tone in each channel, rounded to 10 Hz.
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
        tones.push_back(static_cast<int>(std::lround(crossings * 0.2 * rate / static_cast<double>(frames))) *
                        10);
    }
    return tones;
}

// In 6.1 audio, ffmpeg, opusenc and oggenc have the rear centre channel before the last two channels. The
// engine has it after them.
inline std::vector<int> ToFFmpegChannelOrder(std::vector<int> tones)
{
    if (tones.size() == 7)
        std::rotate(tones.begin() + 4, tones.begin() + 6, tones.end());
    return tones;
}

// Makes a file with a different tone in each channel. The LFE channel has the lowest one, since codecs remove
// higher frequencies from it.
inline std::vector<int> MakeTones(const ModuleFolder &folder, size_t channels, const std::string &name)
{
    std::vector<int> tones = {300, 400, 500, 600, 700, 800, 900, 1000};
    tones.resize(channels);
    if (channels >= 6)
        tones[3] = 60;
    std::string synth;
    for (const int tone : tones)
        synth += " sine " + std::to_string(tone);
    folder.Run("sox -n -r 48000 -b 16 -c " + std::to_string(channels) + " " + name + " synth 3" + synth +
               " vol 0.4");
    return tones;
}

// Returns which of several channel layouts the encoder accepts.
inline std::string FindAcceptedLayouts(ModuleFolder &folder, const wchar_t *encoder,
                                       const std::string &output)
{
    const std::string layouts[] = {"2.1", "quad(side)", "4.0", "5.0(side)", "6.0",
                                   "6.1", "7.0",        "7.1", "7.1(wide)"};
    std::string command = "sox -n -r 48000 -b 16 -c 9 '9 channels.wav' synth 0.5 pinknoise;"
                          "ffmpeg -v error -f lavfi -i anoisesrc=d=0.5:r=48000:s=1",
                accepted;
    for (const std::string &layout : layouts)
        command += " -af 'pan=" + layout + "|c0=c0' '" + layout + ".wav'";
    folder.Run(command);
    for (const std::string &layout : layouts)
        if (folder.Convert(layout + ".wav", output, encoder))
            accepted += layout + " ";
        else
            EXPECT_NE(folder.TakeErrors().find("does not accept"), std::string::npos) << layout;
    EXPECT_FALSE(folder.Convert("9 channels.wav", output, encoder));
    folder.TakeErrors();
    return accepted;
}

// Expects that ffmpeg decodes the channels in their original order.
inline void ExpectChannelOrderIsKept(ModuleFolder &folder, const wchar_t *encoder, const std::string &output)
{
    const auto tonesAfterEncoding = [&](const std::string &input, size_t channels) {
        EXPECT_TRUE(folder.Convert(input, output, encoder)) << folder.TakeErrors();
        folder.Run("ffmpeg -v error -y -i " + output + " -f s16le theirs");
        return FindTones(folder.Read("theirs"), channels, 48000);
    };
    for (size_t channels = 1; channels <= 8; ++channels) {
        const std::vector<int> tones = MakeTones(folder, channels, "in.wav");
        EXPECT_EQ(tonesAfterEncoding("in.wav", channels), ToFFmpegChannelOrder(tones)) << channels;
    }
    // Files with a channel mask already have the order that ffmpeg uses.
    const std::vector<int> tones = MakeTones(folder, 7, "in.wav");
    folder.Run("ffmpeg -v error -i in.wav -af 'channelmap=0|1|2|3|4|5|6:6.1' named.wav");
    EXPECT_EQ(tonesAfterEncoding("named.wav", 7), tones);
}
