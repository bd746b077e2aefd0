#include "audio/channel_mixer.h"

#include "audio/sample_view.h"
#include "audio/speaker_layout.h"

#include <algorithm>
#include <bit>
#include <numbers>
#include <vector>

namespace
{

enum Speaker { FrontLeft, FrontRight, FrontCentre, LowFrequency, BackLeft, BackRight, SideLeft, SideRight };
constexpr int Absent = -1;

// The channel that belongs to each speaker, for 1 to 8 channels.
constexpr int Layouts[XAudioChannelMixer::MaxChannels][XAudioChannelMixer::MaxChannels] = {
    {Absent, Absent, 0, Absent, Absent, Absent, Absent, Absent},
    {0, 1, Absent, Absent, Absent, Absent, Absent, Absent},
    {0, 1, Absent, 2, Absent, Absent, Absent, Absent},
    {0, 1, Absent, Absent, 2, 3, Absent, Absent},
    {0, 1, 2, Absent, 3, 4, Absent, Absent},
    {0, 1, 2, 3, 4, 5, Absent, Absent},
    {0, 1, 2, 3, 4, 5, 6, Absent},
    {0, 1, 2, 3, 4, 5, 6, 7},
};

constexpr double Half = 1 / std::numbers::sqrt2;   // half of the power
constexpr double Aside = 0.44;

bool Has(int channels, int speaker)
{
    return Layouts[channels - 1][speaker] != Absent;
}

double EvenShare(int inputs)
{
    return std::max(Aside, 1.0 / inputs);
}

double UpmixGain(int inputs, int outputs, int from, int to)
{
    if (from == to)
        return 1;
    if (Has(inputs, to) && Has(outputs, from))
        return 0;
    switch (to) {
    case BackLeft:
    case SideLeft:
        return from == FrontLeft ? Half : 0;
    case BackRight:
    case SideRight:
        return from == FrontRight ? Half : 0;
    default:
        return EvenShare(inputs);
    }
}

double DownmixGain(int inputs, int outputs, int from, int to)
{
    double gain = Has(outputs, from) ? 0 : Aside;
    if (from == to)
        gain = outputs == 1 ? EvenShare(inputs) : Half;
    else if (from >= BackLeft)
        gain = -gain;
    if (outputs == 1)
        return from <= FrontRight ? gain * std::numbers::sqrt2 : gain;
    if (to == FrontCentre)
        return from == FrontCentre ? 1 : 0;

    const bool isLeft = to == FrontLeft || (to == BackLeft && from == SideLeft);
    const bool isRight = to == FrontRight || (to == BackRight && from == SideRight);
    if (from == to || from < BackLeft)
        return gain;
    return (from == BackLeft || from == SideLeft ? isLeft : isRight) ? gain : 0;
}

double SpeakerGain(int inputs, int outputs, int from, int to)
{
    if (inputs == 1)
        return 1;
    if (to == LowFrequency && from == LowFrequency)
        return 1;
    if (to == LowFrequency && Has(inputs, LowFrequency))
        return 0;
    return inputs < outputs ? UpmixGain(inputs, outputs, from, to) : DownmixGain(inputs, outputs, from, to);
}

// Limits the gain of an output that receives many inputs, and avoids silent outputs.
void BalanceOutput(std::array<double, XAudioChannelMixer::MaxChannels> &gains, int inputs)
{
    const auto begin = gains.begin();
    const auto end = begin + inputs;
    const auto feeding = inputs - std::count(begin, end, 0.0);
    if (feeding == 0)
        std::fill(begin, end, EvenShare(inputs));
    if (feeding <= 3)
        std::transform(begin, end, begin, [](double gain) { return std::abs(gain); });
    if (feeding >= 2)
        std::replace(begin, end, 1.0, Half);
}

// Returns the speakers that the audio states, if its channels are not those of Layouts, otherwise 0.
uint32_t FindUnusualSpeakers(const XWaveFormat &audio)
{
    constexpr uint32_t supported = 0x7FF;   // all but the speakers at the ceiling
    const uint32_t speakers = audio.IsExtensible() ? audio->dwChannelMask : 0;
    // Layouts has no place for the rear centre of 6.1 audio.
    const bool isUsual = audio->nChannels != 7 && FitsLayout(audio, DefaultChannelMask(audio->nChannels));
    return isUsual || std::popcount(speakers) != audio->nChannels || speakers & ~supported ? 0 : speakers;
}

// Each channel gets the gains that its speaker has in 7.1 audio. The rear centre is divided between both rear
// speakers.
XAudioChannelMixer::Gains BuildMatrixForSpeakers(uint32_t speakers, int outputChannels)
{
    constexpr Speaker places[] = {FrontLeft, FrontRight, FrontCentre, LowFrequency, BackLeft, BackRight,
                                  FrontLeft, FrontRight, BackLeft,    SideLeft,     SideRight};
    constexpr int rearCentre = 8;
    auto all = XAudioChannelMixer::BuildMatrix(XAudioChannelMixer::MaxChannels, outputChannels);
    if (outputChannels > std::popcount(speakers))   // no channel needs to be attenuated
        for (auto &row : all)
            std::ranges::replace(row, Half, 1.0);
    XAudioChannelMixer::Gains gains = {};
    for (int to = 0; to < outputChannels; ++to)
        for (uint32_t rest = speakers, channel = 0; rest; rest &= rest - 1, ++channel) {
            const int speaker = std::countr_zero(rest);
            gains[to][channel] = speaker == rearCentre ? (all[to][BackLeft] + all[to][BackRight]) * Half
                                                       : all[to][places[speaker]];
        }
    return gains;
}

}   // namespace

bool XAudioChannelMixer::Setup(const XWaveFormat &input, uint16_t channels)
{
    if (input->nChannels == channels)
        return true;
    const uint16_t tag = input.GetFormatTag();
    return (tag == FormatTag::PCM || tag == FormatTag::Float) && input->nChannels > 0 &&
           input->nChannels <= MaxChannels && channels > 0 && channels <= MaxChannels;
}

XAudioChannelMixer::Gains XAudioChannelMixer::BuildMatrix(int inputChannels, int outputChannels)
{
    Gains gains = {};
    for (int to = 0; to < MaxChannels; ++to) {
        if (!Has(outputChannels, to))
            continue;
        auto &output = gains[Layouts[outputChannels - 1][to]];
        for (int from = 0; from < MaxChannels; ++from) {
            if (Has(inputChannels, from))
                output[Layouts[inputChannels - 1][from]] =
                    SpeakerGain(inputChannels, outputChannels, from, to);
        }
        BalanceOutput(output, inputChannels);
    }
    return gains;
}

bool XAudioChannelMixer::Mix(const XAudioBlock &block, uint16_t channels, std::wstring_view options)
{
    if (block.Format->nChannels == channels) {
        output_.Assign(block, true);
        return true;
    }
    if (!Setup(block.Format, channels))
        return false;
    const uint32_t speakers = FindUnusualSpeakers(block.Format);
    if (speakers_ != speakers || inputChannels_ != block.Format->nChannels || outputChannels_ != channels) {
        speakers_ = speakers;
        inputChannels_ = block.Format->nChannels;
        outputChannels_ = channels;
        gains_ =
            speakers ? BuildMatrixForSpeakers(speakers, channels) : BuildMatrix(inputChannels_, channels);
    }
    XWaveFormat format = block.Format;
    format.SetChannels(channels);
    if (!output_.SetFormatAndAllocateFrames(block.Frames(), format))
        return false;
    output_.Used = output_.Capacity();

    constexpr size_t BlockFrames = 1024;   // frames per block, small enough for the processor's cache
    std::vector<double> input(BlockFrames * inputChannels_);
    std::vector<double> output(BlockFrames * channels);
    const XSampleView reader(block);
    XSampleView writer(output_, 0, options);
    for (size_t frame = 0; frame < block.Frames(); frame += BlockFrames) {
        const size_t count = std::min<size_t>(BlockFrames, block.Frames() - frame);
        reader.GetSamples(frame * inputChannels_, count * inputChannels_, input.data());
        for (size_t to = 0; to < channels; ++to) {
            for (size_t i = 0; i < count; ++i) {
                double sum = 0;
                for (size_t from = 0; from < inputChannels_; ++from)
                    sum += gains_[to][from] * input[i * inputChannels_ + from];
                output[i * channels + to] = sum;
            }
        }
        writer.SetSamples(frame * channels, count * channels, output.data());
    }
    return true;
}
