/*
 * Runs chains of effects on audio files in a folder and measures the results with external
 * programs. Arguments() turns a chain into numbered options, and Apply() passes them to the
 * converter. Samples() has sox decode a file into doubles, which Decibels() sums up and
 * LargestDifference() compares, while Tag() and Loudness() search the text that Number() gets from
 * ffprobe and ffmpeg.
 */
#pragma once

#include "support/worker_folder.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>

using testing::HasSubstr;
using Chain = std::vector<std::string>;   // each "effect=options"

// A folder in which workers run chains of effects.
class EffectFolder : public WorkerFolder
{
public:
    static std::string Arguments(const Chain &chain)
    {
        std::string arguments;
        // The numbers start at 1: {"A=x", "B="} becomes '-dspeffect1=A=x' '-dspeffect2=B='. The
        // single quotes let options contain spaces, but not single quotes.
        for (size_t i = 0; i < chain.size(); ++i)
            arguments += " '-dspeffect" + std::to_string(i + 1) + "=" + chain[i] + "'";
        return arguments;
    }
    std::string Apply(const Chain &chain, const std::string &source = "in.wav",
                      const std::string &output = "out.wav") const
    {
        return Convert(source, output.ends_with(".flac") ? "FLAC" : "Wave", Arguments(chain), output);
    }

    std::vector<double> Samples(const std::string &file, const std::string &soxEffects = "") const
    {
        Run("sox -V1 -D " + file + " -t f64 samples " + soxEffects);
        const XMem bytes = Read("samples");
        std::vector<double> samples(bytes.size() / sizeof(double));
        if (!samples.empty())
            std::memcpy(samples.data(), bytes.data(), bytes.size());
        return samples;
    }
    double Decibels(const std::string &file, const std::string &soxEffects = "") const   // RMS
    {
        const std::vector<double> samples = Samples(file, soxEffects);
        double energy = 0;
        for (const double sample : samples)
            energy += sample * sample;
        // Digital silence gives minus infinity, an empty file NaN.
        return 10 * std::log10(energy / static_cast<double>(samples.size()));
    }
    // Returns the number after the last occurrence of these words in the output of a command.
    double Number(const std::string &command, const std::string &words) const
    {
        const std::string text = Run(command);
        const size_t place = text.rfind(words);
        // NaN makes EXPECT_NEAR fail, so missing words can't pass for a value of 0.
        return place == text.npos ? NAN : std::strtod(&text[place + words.size()], nullptr);
    }
    double Tag(const std::string &file, const std::string &name) const
    {
        // tr turns the output into small letters, so the name must be given in them.
        return Number("ffprobe -v error -show_entries format_tags " + file + " | tr A-Z a-z", name + "=");
    }
    double Loudness(const std::string &file) const
    {
        return Number("ffmpeg -nostats -i " + file + " -af ebur128 -f null -", " I:");
    }
};

// Returns infinity if the lengths differ.
inline double LargestDifference(const std::vector<double> &a, const std::vector<double> &b)
{
    double largest = a.size() == b.size() ? 0 : HUGE_VAL;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}
