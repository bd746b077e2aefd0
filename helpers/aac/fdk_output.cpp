/*
 * Pipes samples as 32-bit floats to a running fdkaac, which encodes them and writes the output
 * itself. The constructor turns the options into a command line and starts the program, and Add
 * feeds it. Finish waits for its end and only then reads the delay back from the finished M4A
 * file, since the program alone knows it. Each failure of the program is thrown with its own error
 * text.
 */
#include "fdk_output.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "tags/mp4/mp4file.h"

#include <algorithm>
#include <stdexcept>

constexpr std::wstring_view ProgramName = L"fdkaac";

bool FDKOutput::IsInstalled()
{
    return FileExists(FindHelperProgram(ProgramName));
}

bool FDKOutput::Supports(uint32_t channels, uint32_t sampleRate)
{
    constexpr uint32_t minSampleRate = 8000;
    return channels != 4 && channels != 7 && channels <= 8 && sampleRate >= minSampleRate;
}

// HE-AAC encodes the audio at half its sample rate, which must be one of AAC. HE-AAC v2 encodes stereo only.
static AACProfile NearestProfile(AACProfile wanted, uint32_t channels, uint32_t sampleRate)
{
    // Half of 16,000 is 8,000, the lowest sample rate of AAC. Audio at 12,000 Hz would be encoded
    // at 6,000, so it gets AAC-LC instead.
    constexpr uint32_t minSampleRateOfHE = 16000;
    if (sampleRate < minSampleRateOfHE)
        return AACProfile::LC;
    return wanted == AACProfile::HEv2 && channels != 2 ? AACProfile::HE : wanted;
}

FDKOutput::FDKOutput(const AACOptions &options, uint32_t channels, uint32_t sampleRate)
    : path_(PathFromOS(options.Output)), isStream_(options.IsStream()), channels_(channels),
      profile_(NearestProfile(options.Profile, channels, sampleRate))
{
    // Below its lowest bit rate, the encoder would choose the highest.
    constexpr int64_t minBitRateOfChannel = 8000;
    // F32L stands for little-endian 32-bit floats and must match what Write sends.
    XStrList arguments = {ProgramName.data(), L"--raw", L"--raw-format", L"F32L", L"-S"};
    const auto add = [&](const wchar_t *option, int64_t value) {
        arguments.Add(option);
        arguments.Add(XStr::FromInt64(value));
    };
    add(L"--raw-channels", channels);
    add(L"--raw-rate", sampleRate);
    add(L"-p", static_cast<int>(profile_));
    // A quality takes precedence over a mode and is passed as a bit rate. Two channels get at
    // least 2 * 8,000 = 16,000 bits per second, even if 12,000 were wanted.
    if (options.Mode > 0 && options.Quality < 0)
        add(L"-m", options.Mode);
    else
        add(L"-b", std::max(options.BitRateFor(channels), minBitRateOfChannel * channels));
    if (options.Bandwidth > 0 && profile_ == AACProfile::LC)
        add(L"-w", options.Bandwidth);
    add(L"-a", options.IsThorough);
    add(L"-f", isStream_ ? 2 : 0);
    add(L"-G", 1);   // writes an edit list
    arguments.Add(L"--include-sbr-delay");
    arguments.Add(L"-o");
    arguments.Add(path_);
    // As the input file, this makes the program read from its standard input, which FeedInput
    // connects to Write.
    arguments.Add(L"-");
    Require(program_.Start(arguments, {.FeedInput = true}));
    // The delay of HE-AAC is odd, but its files count in units of two frames.
    if (profile_ == AACProfile::HE)
        Write(std::vector<float>(channels));
}

void FDKOutput::Require(bool worked) const
{
    if (!worked)
        throw std::runtime_error(program_.GetFailureText().ToUTF8());
}

void FDKOutput::Add(const double *samples, size_t frames)
{
    // Converts the samples from double to float. The block is a member so that its memory is used
    // again.
    block_.assign(samples, samples + frames * channels_);
    Write(block_);
    frames_ += frames;
}

void FDKOutput::Write(const std::vector<float> &samples)
{
    Require(program_.Write(samples.data(), samples.size() * sizeof(float)));
}

// Returns the encoder's delay, which the program wrote to the edit list.
static uint64_t ReadDelay(const XStr &path)
{
    XFile file;
    if (!file.OpenRead(path))
        throw std::runtime_error("The output can't be opened again.");
    lib4pm::xfile_reader reader(file);
    lib4pm::mp4file info;
    info.Open(reader);
    if (info.Tracks.empty())
        throw std::runtime_error("The output has no sound.");
    const std::vector<lib4pm::Edit> &edits = info.Tracks.front().Edits;
    return edits.empty() ? 0 : edits.front().Start;
}

GaplessInfo FDKOutput::Finish()
{
    if (frames_ == 0)
        throw std::runtime_error("The input has no sound.");
    Require(program_.Finish());
    // An ADTS stream has no edit list from which the delay could be read.
    if (isStream_)
        return {.Audio = frames_};
    // The padding fills the last packet: with a delay of 2,048 and 3,000 frames of audio, 5,048 %
    // 1,024 = 952 frames are in it and 72 are missing. If the sum is a multiple of 1,024, there is
    // no padding.
    const uint64_t delay = ReadDelay(path_), beyond = (delay + frames_) % FramesPerPacket;
    return {.Delay = delay,
            .Audio = frames_,
            .Padding = beyond ? FramesPerPacket - beyond : 0,
            .IsHE = profile_ != AACProfile::LC};
}
