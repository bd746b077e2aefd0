// Compares our resampler with sox at its "very high" quality. Both resample a file with one minute of stereo
// audio from 44.1 to 96 kHz. Prints the time and the largest error of each.

#include "audio/resampling/resampler.h"
#include "core/files/file.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <numbers>
#include <string>
#include <vector>

namespace
{

// The output rate is fixed here and repeated as text in the sox command, so a change must be made
// in both places.
constexpr uint32_t InputRate = 44100;
constexpr uint32_t OutputRate = 96000;
constexpr size_t Seconds = 60;
constexpr size_t Channels = 2;

XWaveFormat Format()
{
    // 64-bit float matches the doubles that WriteInput stores and that MaxError reads back, so no
    // conversion adds rounding of its own.
    XWaveFormat format(Channels, InputRate, 64);
    format.SetFormatTag(FormatTag::Float);
    return format;
}

// The remainder is taken on integers before the division, so the phase stays exact even in the
// last second. At 44100 Hz, frame 44100 of the 997 Hz channel gives 44100 * 997 % 44100 = 0 turns,
// exactly as frame 0 does. MaxError calls this with the output rate to get the ideal result for
// the same tones.
double Sine(size_t frame, size_t channel, uint32_t rate)
{
    const size_t frequency = channel ? 15013 : 997;
    const double turns = static_cast<double>(frame * frequency % rate) / rate;
    return 0.7 * std::sin(2 * std::numbers::pi * turns);
}

bool WriteInput(const XStr &path)
{
    std::vector<double> samples(Seconds * InputRate * Channels);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = Sine(i / Channels, i % Channels, InputRate);
    XFile file;
    return file.Create(path) && file.Write(samples.data(), samples.size() * sizeof(double));
}

bool Resample(const XStr &from, const XStr &to)
{
    XFile input;
    XFile output;
    XAudioFreqConv resampler;
    if (!input.OpenRead(from) || !output.Create(to) || !resampler.Begin(Format(), OutputRate))
        return false;
    // 262144 bytes hold exactly 16384 frames of two doubles, so a full read never splits a frame
    // between two blocks.
    XMem bytes(1 << 18);
    for (bool last = false; !last;) {
        const size_t length = input.Read(bytes.data(), bytes.size());
        // A read that does not fill the buffer marks the end. If the length of the file were a
        // multiple of the buffer, one more block of zero bytes would carry the mark.
        last = length < bytes.size();
        const XAudioBlock block(bytes.data(), static_cast<uint32_t>(length), Format(), true);
        if (!resampler.Process(block, last) ||
            !output.Write(resampler.OutputBlock().Data(), resampler.OutputBlock().Used))
            return false;
    }
    return true;
}

bool ResampleWithSox(const std::string &from, const std::string &to)
{
    const std::string type = " -t raw -e float -b 64 -c 2 ";
    // Raw files have no header, so the type is given for both files and the input rate is stated.
    // The headerless output lets MaxError read both results in the same way.
    return std::system(("sox" + type + "-r 44100 " + from + type + to + " rate -v 96000").c_str()) == 0;
}

// Returns the largest difference from the exact sine wave. The start and the end are ignored, because there
// the filter also includes silence.
double MaxError(const XStr &path)
{
    XMem bytes;
    // A result that cannot be loaded is reported as an infinite error rather than as a good one.
    if (!XFile::LoadFile(path, bytes))
        return INFINITY;
    const auto *samples = reinterpret_cast<const double *>(bytes.data());
    double error = 0;
    // Compares seconds 1 to 59, which are frames 96000 to 5663999. Frames are compared at equal
    // positions, so a delay in the output would also count as an error.
    for (size_t frame = OutputRate; frame < (Seconds - 1) * OutputRate; ++frame) {
        for (size_t channel = 0; channel < Channels; ++channel)
            error = std::max(
                error, std::abs(samples[frame * Channels + channel] - Sine(frame, channel, OutputRate)));
    }
    return error;
}

template <class Convert>
void Measure(const char *name, const std::string &output, Convert convert)
{
    // The fastest of five runs is the one least disturbed by other programs. One failed run ends
    // the measurement without a result.
    double best = INFINITY;
    for (int run = 0; run < 5; ++run) {
        const auto start = std::chrono::steady_clock::now();
        if (!convert()) {
            std::printf("%s failed\n", name);
            return;
        }
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    // The error is computed after the timing, from the file that the last run left.
    std::printf("%-12s %.3f s, %.0f times real time, error %.1e\n", name, best, Seconds / best,
                MaxError(XStr::FromUTF8(output)));
}

}   // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "bench-resampler-XXXXXX").string();
    if (!mkdtemp(folder.data()))
        return 1;
    const std::string input = folder + "/in";
    const std::string ours = folder + "/ours";
    const std::string theirs = folder + "/sox";
    if (WriteInput(XStr::FromUTF8(input))) {
        Measure("ours", ours, [&] { return Resample(XStr::FromUTF8(input), XStr::FromUTF8(ours)); });
        Measure("sox rate -v", theirs, [&] { return ResampleWithSox(input, theirs); });
    }
    std::filesystem::remove_all(folder);
}
