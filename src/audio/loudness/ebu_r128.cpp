/*
 * Feeds audio blocks to the loudness meter and turns its results into texts. Samples of a block
 * are converted to double in a buffer that is kept between calls, and then go to AddFrames, which
 * gathers the energies that GainFromBlocks later needs. MakeLoudnessMeter has to set the channel
 * weights before the first block arrives.
 */
#include "audio/loudness/ebu_r128.h"

#include "audio/sample_view.h"

#include <algorithm>
#include <cmath>

void clEBUR128::PassAudioBlock(const XAudioBlock &block)
{
    samples_.resize(block.Frames() * size_t{block.Format->nChannels});
    XSampleView(block).GetSamples(0, samples_.size(), samples_.data());
    AddFrames(samples_.data(), block.Frames());
}

double clEBUR128::GainFromBlocks(const std::vector<double> &blocks, double target)
{
    // A loudness of -23 with a target of -18 gives a gain of +5 dB. NaN passes through, and
    // GainText makes an empty text of it.
    return target - GatedLoudness(blocks);
}

XStr clEBUR128::GainText(double decibels)
{
    if (std::isnan(decibels))
        return {};
    const XStr text = XStr::FromDouble(decibels, 2) + L" dB";
    return text.StartsWith(L"-") ? text : L"+" + text;
}

XStr clEBUR128::PeakText(double peak)
{
    return XStr::FromDouble(peak, 6);
}

// Returns ten numbers. Players read only the first ones: the volume of both channels in thousandths, for two
// reference levels.
XStr clEBUR128::ITunNormText(double decibels)
{
    // The gain is inverted and taken as a power ratio: -10 dB gives 10 times the reference, so
    // 1000 becomes 10000. The limit keeps the number within 16 bits for very loud audio.
    const auto volume = [&](double reference) {
        return XStr::Hex32(
            static_cast<uint32_t>(std::min(65534.0, reference * std::pow(10, decibels / -10))));
    };
    const XStr low = volume(1000);
    const XStr high = volume(2500);
    return XStr::Printf(L" %s %s %s %s 00024CA8 00024CA8 00000000 00000000 00024CA8 00024CA8", low, low, high,
                        high);
}

clEBUR128 MakeLoudnessMeter(const XWaveFormat &format)
{
    constexpr uint32_t lowFrequency = 0x8;
    constexpr uint32_t backAndSides = 0x730;
    uint32_t speakers = SpeakersOf(format);

    using enum XLoudnessMeter::ChannelKind;
    clEBUR128 meter(format->nChannels, format->nSamplesPerSec);
    // Takes the lowest speaker bit for each channel in turn and clears it. With the mask 0x3F,
    // channel 3 gets bit 0x8 and is unused, while channels 4 and 5 get 0x10 and 0x20 and count as
    // surround. Mono, stereo and formats without a mask keep the weights from the constructor.
    for (size_t channel = 0; format->nChannels > 2 && speakers; ++channel, speakers &= speakers - 1) {
        const uint32_t speaker = speakers & -speakers;
        meter.SetChannel(channel, speaker == lowFrequency  ? Unused
                                  : speaker & backAndSides ? Surround
                                                           : Front);
    }
    return meter;
}
