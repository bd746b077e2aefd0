/*
 * Turns the encoder options into a command line for LAME, which gets raw samples and so must be
 * told their format. ChooseLameInput first derives that format from the options and the source.
 * BuildLameArguments then writes the arguments and may change the sample rate in the same format
 * object, so the samples must be delivered in the format as it is after that call.
 * EstimateLameBitRate works from the options alone and follows the same defaults.
 */
#include "formats/mp3/lame_arguments.h"

#include <algorithm>

namespace
{

constexpr int32_t BitRates[] = {8,  16,  24,  32,  40,  48,  56,  64,  80,
                                96, 112, 128, 144, 160, 192, 224, 256, 320};

constexpr int32_t DefaultConstantBitRate = 128;

// Replaces a rate that isn't in the list, such as 100 or 0, with 160.
int32_t UsualBitRate(int32_t rate)
{
    return std::ranges::find(BitRates, rate) == std::end(BitRates) ? 160 : rate;
}

// The lowest bit rates exist only in MPEG 2, and the highest only in MPEG 1. Each supports other sample
// rates.
uint32_t SampleRateFor(int32_t bitRate, uint32_t rate)
{
    constexpr int32_t highestBelow16kHz = 64;
    // Must come before the lambda, which copies the rate. For 144 kbit/s, 8000 becomes 16000 here
    // and then passes the next test.
    if (bitRate > highestBelow16kHz)
        rate = std::max(rate, 16000u);
    const auto isOneOf = [rate](std::initializer_list<uint32_t> rates) {
        return std::ranges::find(rates, rate) != rates.end();
    };
    if (bitRate <= 24 || bitRate == 144)
        return isOneOf({8000, 11025, 12000, 16000, 22050, 24000}) ? rate : 22050;
    if (bitRate >= 192)
        return isOneOf({32000, 44100, 48000}) ? rate : 44100;
    // The other bit rates, 32 to 160 without 144, exist in both versions, so the sample rate needs
    // no change for them.
    return rate;
}

// Arguments begin with a space, since they are appended as they are. That of mono is empty because
// BuildLameArguments writes -m m for any input of one channel.
struct ChannelMode {
    const wchar_t *Name;
    const wchar_t *Argument;
    uint16_t Channels;
};
constexpr ChannelMode ChannelModes[] = {
    {L"mono", L"", 1},
    {L"stereo", L"", 2},
    {L"joint stereo", L" -m j", 2},
    {L"forced joint stereo", L" -m f", 2},
    {L"dual channels", L" -m d", 2},
    {L"forced stereo", L" -m s", 2},
};

// Returns null if the option is absent or has an unknown name. Callers then go by the number of
// channels and leave the mode to LAME.
const ChannelMode *FindChannelMode(const XListElementValue &options)
{
    const XStr name = options.Value(L"channels");
    const auto *mode = std::ranges::find_if(
        ChannelModes, [&name](const ChannelMode &mode) { return name.Equals(mode.Name, true); });
    return mode == std::end(ChannelModes) ? nullptr : mode;
}

XStr Kilohertz(int64_t hertz)
{
    return XStr::FromDouble(static_cast<double>(hertz) / 1000, 3);
}

// Besides returning the argument, this adapts the sample rate of the input to the bit rate. With
// 192 kbit/s, an input of 22050 Hz becomes 44100 Hz. In free format the value is passed on as it
// was given.
XStr BitRateArgument(const XListElementValue &options, const XStr &value, XWaveFormat &input)
{
    XStr rate = value;
    if (options.Contains(L"freeformat")) {
        // At lower rates, frames can be longer than decoders accept.
        input.SetSamplesPerSec(std::max<uint32_t>(input->nSamplesPerSec, 16000));
    } else {
        const int32_t usual = UsualBitRate(static_cast<int32_t>(value.ToInt64()));
        input.SetSamplesPerSec(SampleRateFor(usual, input->nSamplesPerSec));
        rate = XStr::FromInt64(usual);
    }
    return (options.Contains(L"abr") ? L" --abr " : L" -b ") + rate;
}

}   // namespace

// LAME reads samples of 8 bits with an offset, which clicks at the start and the end.
XWaveFormat ChooseLameInput(const XListElementValue &options, const XWaveFormat &source)
{
    const ChannelMode *const mode = FindChannelMode(options);
    const int32_t rate = options.IntValue(L"freq");
    const uint16_t channels = mode ? mode->Channels : std::min<uint16_t>(source->nChannels, 2);
    // A rate of 0 means that of the source. Samples of 8 bits become 16, while 24 stay 24.
    return XWaveFormat(channels, std::clamp<uint32_t>(rate ? rate : source->nSamplesPerSec, 8000, 192000),
                       std::clamp<uint16_t>(source->wBitsPerSample, 16, 32));
}

XStr BuildLameArguments(const XListElementValue &options, XWaveFormat &input)
{
    XStr text;
    bool hasQuality = false;
    for (const auto &[name, value] : options) {
        if (name == L"V")
            text += L" -V " + value;
        else if (name == L"b")
            text += BitRateArgument(options, value, input);
        else if (name == L"freeformat")
            text += L" --freeformat";
        else if (name == L"q")
            text += L" -q " + value;
        else if (name == L"copyright_bit")
            text += L" -c";
        else if (name == L"crc")
            text += L" -p";
        else if (name == L"original_bit")
            text += L" -o";
        else if (name == L"force_iso")
            text += L" --strictly-enforce-ISO -t";
        else if (name == L"extracli" && !value.IsEmpty())
            text += L" " + ShowQuotes(value, L"{_lameqt_}");
        // Remembers whether the options choose a bit rate or quality, since otherwise a default
        // must be added after the loop.
        hasQuality = hasQuality || name == L"V" || name == L"b";
    }
    if (options.IntValue(L"lowpass") < 0)
        text += L" --lowpass -1";
    if (!hasQuality)
        text += options.Contains(L"cbr_only") ? L" -b " + XStr::FromInt64(DefaultConstantBitRate) : L" -V 4";
    text += L" --noreplaygain -r --little-endian";
    // Must follow the loop, where BitRateArgument may have changed the rate. LAME assumes 44.1 kHz
    // for raw input if it isn't told otherwise.
    if (input->nSamplesPerSec != 44100)
        text += L" -s " + Kilohertz(input->nSamplesPerSec);
    // The chosen rate, unless the bit rate requires another one.
    if (options.IntValue(L"freq"))
        text += L" --resample " + Kilohertz(input->nSamplesPerSec);
    text += L" --bitwidth " + XStr::FromInt64(input->wBitsPerSample);
    const ChannelMode *const mode = FindChannelMode(options);
    // The number of channels goes first, so a mono source without a chosen mode also gets -m m.
    text += input->nChannels == 1 ? L" -m m" : mode ? mode->Argument : L"";
    text.TrimLeft();
    return text;
}

int32_t EstimateLameBitRate(const XListElementValue &options)
{
    // A given bit rate takes precedence over V, but cbr_only counts only without V, as in
    // BuildLameArguments.
    if (options.Contains(L"b") || (options.Contains(L"cbr_only") && !options.Contains(L"V"))) {
        const int32_t rate = options.Contains(L"b") ? options.IntValue(L"b") : DefaultConstantBitRate;
        if (options.Contains(L"freeformat") && !options.Contains(L"abr"))
            return rate >= 320 && rate <= 640 ? rate : 384;
        return UsualBitRate(rate);
    }
    // For the qualities -V 0 to -V 9 in steps of 0.5.
    constexpr int32_t rates[] = {240, 230, 220, 205, 190, 180, 170, 165, 160, 145,
                                 130, 125, 120, 110, 100, 90,  80,  75,  70};
    const XStr quality = options.Value(L"V");
    // The index is twice the quality, cut to a whole number: 2 gives rates[4], 190 kbit/s. Without
    // a quality it is 8, for the default -V 4.
    const double step = quality.IsEmpty() ? 8 : 2 * ParseDouble(quality);
    // A quality outside the table, such as 9.5 with index 19, also gets the estimate for -V 4, 160
    // kbit/s.
    return rates[step >= 0 && step < std::size(rates) ? static_cast<size_t>(step) : 8];
}
