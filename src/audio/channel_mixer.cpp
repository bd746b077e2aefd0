#include "audio/channel_mixer.h"

#include "audio/sample_view.h"
#include "audio/speaker_layout.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <numbers>
#include <numeric>
#include <utility>
#include <vector>

namespace
{

// Speakers by their bits in a channel mask.
constexpr uint32_t FrontLeft = 0x1, FrontRight = 0x2, Front = FrontLeft | FrontRight, FrontCentre = 0x4;
constexpr uint32_t BackLeft = 0x10, BackRight = 0x20, Back = BackLeft | BackRight;
constexpr uint32_t SideLeft = 0x200, SideRight = 0x400, Side = SideLeft | SideRight;
constexpr uint32_t Behind = 0x38730;   // all that are not in front of the listener
constexpr uint32_t AnySpeaker = 0x3FFFF;

// What replaces a speaker that either the input or the output lacks. In each list, the first entry counts of
// which the other one has a speaker.
struct Substitutes {
    uint32_t InOutput[3];       // play the channel of a speaker that the output lacks
    uint32_t InInput[3] = {};   // are played by a speaker that the input has nothing for
};

constexpr Substitutes SpeakerSubstitutes[] = {
    {{FrontCentre}, {FrontCentre}},   // front left and right
    {{FrontCentre}, {FrontCentre}},
    {{Front}, {Front}},                                               // front centre
    {{Front, FrontCentre}, {AnySpeaker}},                             // low frequencies
    {{FrontLeft, FrontCentre}, {SideLeft, FrontLeft, FrontCentre}},   // back left and right
    {{FrontRight, FrontCentre}, {SideRight, FrontRight, FrontCentre}},
    {{FrontLeft, FrontCentre}},   // left and right of centre
    {{FrontRight, FrontCentre}},
    {{Back, Front, FrontCentre}, {Back, Front, FrontCentre}},          // back centre
    {{FrontLeft | BackLeft, FrontCentre}, {FrontLeft, FrontCentre}},   // side left and right
    {{FrontRight | BackRight, FrontCentre}, {FrontRight, FrontCentre}},
    {{Front, FrontCentre}},       // the ceiling: centre,
    {{FrontLeft, FrontCentre}},   // front left, centre and right,
    {{FrontCentre, Front}},
    {{FrontRight, FrontCentre}},
    {{BackLeft, FrontLeft, FrontCentre}},   // back left, centre and right
    {{Back, Front, FrontCentre}},
    {{BackRight, FrontRight, FrontCentre}},
};

constexpr double Half = 1 / std::numbers::sqrt2;   // half of the power
constexpr double Aside = 0.44;

// Returns the available speakers of the first entry that has any.
uint32_t Choose(const uint32_t (&entries)[3], uint32_t available)
{
    for (const uint32_t entry : entries)
        if (entry & available)
            return entry & available;
    return 0;
}

const Substitutes &SubstitutesOf(uint32_t speaker)
{
    return SpeakerSubstitutes[std::countr_zero(speaker)];
}

// Returns the speaker of each channel. Most formats have one name for two speakers beside or behind the
// listener, so that those at the sides count as rear ones if the output has no others.
std::vector<uint32_t> ListSpeakers(uint32_t mask, uint32_t outputs)
{
    std::vector<uint32_t> speakers;
    const bool areRear = !(mask & Back) && !(outputs & Side);
    for (; mask; mask &= mask - 1) {
        const uint32_t speaker = mask & -mask;
        speakers.push_back(areRear && speaker & Side ? speaker >> 5 : speaker);
    }
    return speakers;
}

double GainBetween(uint32_t from, uint32_t to, uint32_t outputs, bool isDownmix)
{
    if (outputs == FrontCentre)
        return from & Front ? Aside * std::numbers::sqrt2 : Aside;
    if (from == to)
        return isDownmix && from & (Front | Back | Side) ? Half : 1;
    return !(from & outputs) && Choose(SubstitutesOf(from).InOutput, outputs) & to ? Aside : 0;
}

// Returns the gains in an output that would be silent otherwise.
std::vector<double> GainsOfSubstitutes(const std::vector<uint32_t> &inputs, uint32_t to)
{
    const uint32_t available = std::accumulate(inputs.begin(), inputs.end(), 0u, std::bit_or());
    const uint32_t sources = Choose(SubstitutesOf(to).InInput, available);
    std::vector<double> gains;
    for (const uint32_t from : inputs)
        gains.push_back(from & sources ? std::max(Aside, 1.0 / static_cast<double>(inputs.size())) : 0);
    return gains;
}

// Returns the gains of all inputs in one of the outputs.
std::vector<double> GainsOfOutput(const std::vector<uint32_t> &inputs, uint32_t outputs, uint32_t to)
{
    const bool isDownmix = std::cmp_greater(inputs.size(), std::popcount(outputs));
    std::vector<double> gains;
    for (const uint32_t from : inputs)
        gains.push_back(GainBetween(from, to, outputs, isDownmix));
    const auto isHeard = [](double gain) { return gain != 0; };
    if (std::ranges::none_of(gains, isHeard))
        gains = GainsOfSubstitutes(inputs, to);

    const auto heard = std::ranges::count_if(gains, isHeard);
    for (size_t i = 0; i < inputs.size(); ++i) {
        if (heard == 1 ? gains[i] != 0 && inputs[i] != to : gains[i] == 1)
            gains[i] = Half;
        // If no speaker is behind the listener, an inverted phase keeps some of the spatial impression.
        if (heard > 3 && !(outputs & Back) && inputs[i] & Behind)
            gains[i] = -gains[i];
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

XAudioChannelMixer::Gains XAudioChannelMixer::BuildMatrix(uint32_t inputSpeakers, int outputChannels)
{
    const uint32_t outputs = DefaultChannelMask(static_cast<uint16_t>(outputChannels));
    const std::vector<uint32_t> inputs = ListSpeakers(inputSpeakers, outputs);
    Gains gains = {};
    auto *output = gains.data();
    for (uint32_t rest = outputs; rest; rest &= rest - 1, ++output)
        if (inputs.size() == 1)
            output->front() = 1;
        else if (inputs.size() == 2 && outputChannels == 1)
            (*output)[0] = (*output)[1] = 0.5;   // speech is equal in both, and would be clipped with more
        else
            std::ranges::copy(GainsOfOutput(inputs, outputs, rest & -rest), output->begin());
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
    const uint32_t speakers = SpeakersOf(block.Format);
    if (speakers_ != speakers || outputChannels_ != channels) {
        speakers_ = speakers;
        outputChannels_ = channels;
        gains_ = BuildMatrix(speakers, channels);
    }
    XWaveFormat format = block.Format;
    SetUsualChannels(format, channels);
    if (!output_.SetFormatAndAllocateFrames(block.Frames(), format))
        return false;
    output_.Used = output_.Capacity();

    const size_t inputChannels = block.Format->nChannels;
    constexpr size_t blockFrames = 1024;   // frames per block, small enough for the processor's cache
    std::vector<double> input(blockFrames * inputChannels);
    std::vector<double> output(blockFrames * channels);
    const XSampleView reader(block);
    XSampleView writer(output_, 0, options);
    for (size_t frame = 0; frame < block.Frames(); frame += blockFrames) {
        const size_t count = std::min<size_t>(blockFrames, block.Frames() - frame);
        reader.GetSamples(frame * inputChannels, count * inputChannels, input.data());
        for (size_t to = 0; to < channels; ++to) {
            for (size_t i = 0; i < count; ++i) {
                double sum = 0;
                for (size_t from = 0; from < inputChannels; ++from)
                    sum += gains_[to][from] * input[i * inputChannels + from];
                output[i * channels + to] = sum;
            }
        }
        output_.HasClipped |= writer.SetSamples(frame * channels, count * channels, output.data());
    }
    return true;
}
