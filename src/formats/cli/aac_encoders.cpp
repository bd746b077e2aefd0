#include "formats/cli/aac_encoders.h"

#include "audio/aac_bit_rates.h"
#include "formats/cli/command_words.h"
#include "formats/framecodec/frame_codec.h"

#include <algorithm>

XStr clEncoder_FDKAAC::ComponentVersion() const
{
    return L"AAC " + XStr::FromUTF8(FrameCodecVersion());
}

// Chooses the next higher sample rate that AAC has, or its highest. The descriptions of the encoders then
// limit it to 48 kHz: the programs leave out what is above 24 kHz anyway, and FFmpeg's encoder adds more
// noise at higher rates. Many players don't support them.
static void ChooseSampleRate(XWaveFormat &format)
{
    constexpr uint32_t rates[] = {8000,  11025, 12000, 16000, 22050, 24000,
                                  32000, 44100, 48000, 64000, 88200, 96000};
    const uint32_t *const next = std::ranges::lower_bound(rates, format->nSamplesPerSec);
    format.SetSamplesPerSec(next == std::end(rates) ? rates[std::size(rates) - 1] : *next);
}

// The modes -m 1 to 5 are quality levels. HE-AAC supports only the first four, HE-AAC v2 the first two.
void clEncoder_FDKAAC::PrepareCommand(XWaveFormat &format, XStr &command) const
{
    ChooseSampleRate(format);
    CommandWords words(command);
    const int64_t profile = words.NumberAfter(L"-p");
    const int64_t maxMode = profile == 5 ? 4 : profile == 29 ? 2 : 5;
    XStr *const mode = words.After(L"-m");
    if (!mode || mode->ToInt64() <= maxMode)
        return;
    *mode = XStr::FromInt64(maxMode);
    command = words.ToText();
}

int64_t clEncoder_FDKAAC::BitRateOf(const XStr &command, const XWaveFormat &source) const
{
    XWaveFormat format = source;
    XStr prepared = command;
    PrepareCommand(format, prepared);
    CommandWords words(prepared);
    if (const XStr bitRate = words.TextAfter(L"-b"); !bitRate.IsEmpty())
        return bitRate.ToInt64();
    return int64_t{AACModeBitRate(words.NumberAfter(L"-p"), words.NumberAfter(L"-m"), source->nChannels)} *
           1000;
}

static AACFormat FormatOf(const XStr &dataFormat)
{
    return dataFormat == L"aach" ? AACFormat::HE : dataFormat == L"aacp" ? AACFormat::HEv2 : AACFormat::LC;
}

void clEncoder_AppleAAC::PrepareCommand(XWaveFormat &format, XStr &command) const
{
    if (format->nChannels > 6)
        format.SetChannels(6);
    ChooseSampleRate(format);

    CommandWords words(command);
    if (XStr *const fileType = words.After(L"-f"))
        *fileType = L"m4af";
    if (XStr *const word = words.After(L"-b")) {
        const int64_t bitRate = word->ToInt64(), channels = format->nChannels;
        const AACFormat kind = FormatOf(words.TextAfter(L"-d"));
        int64_t maxRate = channels * (kind == AACFormat::HEv2 ? 24000 : 32000);
        if (kind == AACFormat::LC) {
            // Such bit rates require a higher sample rate.
            const uint32_t rate = format->nSamplesPerSec;
            if (rate > 12000 && rate <= 24000 && bitRate > channels * 64000)
                format.SetSamplesPerSec(rate * 2);
            maxRate = channels * (format->nSamplesPerSec <= 24000 ? 64000 : 160000);
        }
        if (bitRate > maxRate)
            *word = XStr::FromInt64(maxRate);
    }
    command = words.ToText();
}

int64_t clEncoder_AppleAAC::BitRateOf(const XStr &command, const XWaveFormat &source) const
{
    XWaveFormat format = source;
    XStr prepared = command;
    PrepareCommand(format, prepared);
    CommandWords words(prepared);
    if (const XStr bitRate = words.TextAfter(L"-b"); !bitRate.IsEmpty())
        return bitRate.ToInt64();
    XStr quality = words.TextAfter(L"-ue vbrq");
    if (quality.IsEmpty())
        quality = words.TextAfter(L"-u vbrq");
    const XStr dataFormat = words.TextAfter(L"-d");
    if (quality.IsEmpty() || dataFormat.IsEmpty())
        return 0;
    const auto number = static_cast<uint32_t>(std::max<int64_t>(quality.ToInt64(), 0));
    return int64_t{AACQualityBitRate(number, FormatOf(dataFormat))} * 500 * format->nChannels;
}
