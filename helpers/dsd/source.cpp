/*
 * Reads interleaved 64-bit frames from the WAV input, passes them through the converter and splits
 * its output into one vector of floats per channel.
 */
#include "source.h"

#include <stdexcept>

Source::Source() : wave_(stdin, WaveInput::Length::UntilEndOfInput)
{
    // 48000 Hz becomes 88200 Hz, while 44100 Hz stays as it is.
    while (sampleRate_ < wave_.SampleRate())
        sampleRate_ *= 2;
    format_.SetPCM(wave_.Channels(), wave_.SampleRate(), 64);
    format_.SetFormatTag(FormatTag::Float);
    if (!converter_.Begin(format_, sampleRate_))
        throw std::runtime_error("This sample rate can't be converted.");
}

std::vector<std::vector<float>> Source::Read()
{
    constexpr size_t maxFrames = 16384;
    std::vector<std::vector<float>> channels(Channels());
    // The converter may return nothing for a block. Since an empty result means the end to the
    // caller, reading goes on until there is output or the input has ended.
    while (!ended_ && channels.front().empty()) {
        frames_.resize(maxFrames * Channels());
        const size_t frames = wave_.Read(frames_.data(), maxFrames);
        ended_ = frames < maxFrames;
        const XAudioBlock block(frames_.data(), frames * format_->nBlockAlign, format_, true);
        if (!converter_.Process(block, ended_))
            throw std::runtime_error("This sample rate can't be converted.");
        const XAudioBlock &out = converter_.OutputBlock();
        auto *const samples = reinterpret_cast<const double *>(out.Data());
        for (size_t i = 0; i < out.Frames() * Channels(); ++i)
            channels[i % Channels()].push_back(static_cast<float>(samples[i]));
    }
    return channels;
}
