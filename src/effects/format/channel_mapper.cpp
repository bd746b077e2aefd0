/*
 * Mixes output channels from the input through a matrix of gains, with a row for each output and a
 * column for each input. Begin fills the matrix from the options with ReadRow, then sets the
 * output format; Process multiplies each frame by the matrix, and Get uses it to tell whether the
 * level can rise.
 */
#include "effects/format/channel_mapper.h"

#include "audio/speaker_layout.h"
#include "effects/bases/option_values.h"

#include <numeric>

static constexpr int64_t MaxChannels = XAudioChannelMixer::MaxChannels;

bool clDSP_ChannelMapper::Get(std::wstring_view name, STModuleValue &value)
{
    const auto canRaise = [](const auto &gains) {
        constexpr double full = 1.01;   // two channels at -6 dB each are slightly more than 1
        // Signs are dropped, since inputs of opposite phase can still add up. Two gains of 0.501
        // make 1.002, which does not count as raised.
        return std::accumulate(gains.begin(), gains.end(), 0.0,
                               [](double sum, double gain) { return sum + std::abs(gain); }) > full;
    };
    return name == Property::NeedsAllChannels ||
           (name == Property::ChangesLevel && std::ranges::any_of(gains_, canRaise)) ||
           BlockEffect::Get(name, value);
}

bool clDSP_ChannelMapper::Begin(STQxEncoderFluid &conversion, const XListElementValue &given)
{
    // Without "channels" the other options are ignored too, and channels 1 and 2 go straight
    // through.
    const XListElementValue options =
        given.Value(L"channels").IsEmpty() ? XListElementValue(L"-channels=2 -ch1=1,0 -ch2=2,0") : given;
    const int64_t channels = IntegerOption(options, L"channels");
    if (input_->nChannels > MaxChannels || channels < 1 || channels > MaxChannels)
        return Fail(L"Channel Mapper works with 1 to 8 channels.");
    // ReadRow sets only the gains it finds, so old ones must be cleared first.
    gains_ = {};
    for (size_t output = 0; output < static_cast<size_t>(channels); ++output)
        if (!ReadRow(output, options.Value(XStr::Printf(L"ch%d", output + 1))))
            return Fail(L"Channel Mapper works with the channel numbers 1 to 8.");
    XWaveFormat format = input_;
    SetUsualChannels(format, static_cast<uint16_t>(channels));
    ChangeFormat(conversion, format);
    LogMatrix();
    return true;
}

bool clDSP_ChannelMapper::ReadRow(size_t output, const XStr &text)
{
    const XStrList pieces(text, L",");
    // A text that is not made of pairs is skipped without an error, which leaves this output
    // silent.
    for (size_t i = 0; pieces.Count() % 2 == 0 && i < pieces.Count(); i += 2) {
        const int64_t channel = pieces[i].ToInt64();
        if (channel == 0 || channel < -MaxChannels || channel > MaxChannels)
            return false;
        const double gain = DecibelsToFactor(ParseDouble(pieces[i + 1]));
        // The text "-2,-6" puts about -0.5 in column 1. A channel given twice keeps the last gain,
        // and columns beyond the input's channels have no effect.
        gains_[output][static_cast<size_t>(std::abs(channel) - 1)] = channel < 0 ? -gain : gain;
    }
    return true;
}

void clDSP_ChannelMapper::LogMatrix() const
{
    StdReportDebug(L"Channel Mapper Matrix:", report_);
    for (size_t output = 0; output < gains_.size(); ++output) {
        XStr line = XStr::Printf(L"  Out Channel %d: ", output + 1);
        for (const double gain : gains_[output])
            line += L"  " + (gain == 0 ? XStr(L"*") : XStr::FromDouble(gain, 2));
        StdReportDebug(line, report_);
    }
}

bool clDSP_ChannelMapper::Process(STQxAudioBlock &block)
{
    const std::vector<double> &samples = ReadSamples(block);
    const size_t inputs = input_->nChannels;
    // The result needs its own buffer, as each output reads the whole input frame and the channel
    // counts can differ.
    mixed_.clear();
    for (size_t i = 0; i < samples.size(); i += inputs)
        for (size_t output = 0; output < output_->nChannels; ++output)
            mixed_.push_back(
                std::inner_product(&samples[i], &samples[i] + inputs, gains_[output].begin(), 0.0));
    WriteSamples(block, mixed_);
    return true;
}
