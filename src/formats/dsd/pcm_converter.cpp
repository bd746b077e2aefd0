/*
 * Turns DSD bytes into PCM samples in three steps: a decimator for each channel, one or two
 * resamplers in a row, and the conversion to the sample type of the output. Begin must succeed
 * before Convert is called for successive pieces of the stream.
 */
#include "formats/dsd/pcm_converter.h"

#include <algorithm>
#include <stdexcept>

bool DSDToPCM::Begin(uint32_t sampleRate, const XWaveFormat &output, std::wstring_view options)
{
    output_ = output;
    options_ = options;
    decimators_.assign(output->nChannels, {});
    decimated_.SetPCM(output->nChannels, sampleRate / 8, 64);
    decimated_.SetFormatTag(FormatTag::Float);
    const uint32_t rate = output->nSamplesPerSec;
    // Tried in order until one works. The first goes directly from an eighth of the DSD rate, such
    // as 352800 for 2822400; the others pass through a rate in between.
    const std::vector<uint32_t> rateSequences[] = {
        {rate}, {176400, rate}, {192000, rate}, {352800, rate}, {384000, rate}};
    return std::ranges::any_of(rateSequences, [this](const auto &rates) { return BeginResampling(rates); });
}

bool DSDToPCM::BeginResampling(const std::vector<uint32_t> &rates)
{
    stages_ = std::vector<XAudioFreqConv>(rates.size());
    XWaveFormat format = decimated_;
    for (size_t i = 0; i < rates.size(); ++i) {
        if (!stages_[i].Begin(format, rates[i], options_))
            return false;
        format.SetSamplesPerSec(rates[i]);
    }
    return true;
}

std::span<uint8_t> DSDToPCM::Convert(const std::vector<XMem> &channels, bool last)
{
    const size_t width = channels.size();
    for (size_t channel = 0; channel < width; ++channel) {
        // All channels must have the same number of bytes, as their values are interleaved: value
        // 3 of channel 1 in stereo goes to index 7.
        const std::vector<double> values = decimators_[channel].Process(channels[channel], last);
        frames_.resize(values.size() * width);
        for (size_t i = 0; i < values.size(); ++i)
            frames_[i * width + channel] = values[i];
    }

    XAudioBlock audio(frames_.data(), static_cast<uint32_t>(frames_.size() * sizeof(double)), decimated_,
                      true);
    const XAudioBlock *block = &audio;
    for (XAudioFreqConv &stage : stages_) {
        if (!stage.Process(*block, last))
            throw std::runtime_error("Error converting audio data.");
        block = &stage.OutputBlock();
    }
    const size_t count = block->Frames() * width;
    samples_.resize(output_.SamplesToBytes(count));
    XSampleView(samples_.data(), output_, options_)
        .SetSamples(0, count, reinterpret_cast<const double *>(block->Data()));
    // Stays valid until the next call, which reuses samples_.
    return samples_;
}
