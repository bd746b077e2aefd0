/*
 * Encodes by piping a WAV stream to opusenc. Begin settles the sample format and speakers, builds
 * the command line from the options, starts the program and sends the WAV header, which must
 * arrive before any audio.
 */
#include "formats/opus/encoder.h"

const EncoderDescription &clEncoder_Opus::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".opus"};
    return description;
}

// opusenc reads integers of 8, 16 and 24 bits, and 32-bit floating-point samples.
static XWaveFormat ChooseInput(const XWaveFormat &source)
{
    XWaveFormat format = source.WithoutEmptyBytes();
    // Tested after WithoutEmptyBytes, so only the depth that remains decides. Integers of 32 bits
    // become floating point.
    if (format->wBitsPerSample > 24) {
        format.SetFormatTag(FormatTag::Float);
        format.SetBitsPerSample(32);
    }
    return format;
}

// Returns the header of a WAV stream whose length is not known yet.
static XMem MakeWaveHeader(const XWaveFormat &format)
{
    XMem header;
    const auto add = [&header](const void *bytes, size_t count) {
        const auto *const from = static_cast<const uint8_t *>(bytes);
        header.insert(header.end(), from, from + count);
    };
    const XMem record = format.ToBytes();
    const auto recordSize = static_cast<uint32_t>(record.size());
    // A pipe can't be rewound to fill in the lengths, so both fields stay 0.
    constexpr uint32_t unknown = 0;
    add("RIFF", 4);
    add(&unknown, 4);
    add("WAVEfmt ", 8);
    add(&recordSize, 4);
    add(record.data(), record.size());
    add("data", 4);
    add(&unknown, 4);
    return header;
}

bool clEncoder_Opus::Begin(STQxEncoderFluid &conversion)
{
    if (const XWaveFormat input = ChooseInput(source_); !SetOutputFormat(input))
        return Fail(L"Opus Encoder: Error Converting from '" + source_.ToText() + L"' to '" + input.ToText() +
                        L"'",
                    "BeginConversion");
    // In 6.1 audio, opusenc expects the rear centre before the side channels, whatever the channel mask says.
    constexpr uint32_t withSides = 0x70F;
    const uint16_t channels = output_->nChannels;
    // Channels in WAV follow the order of the mask bits, and the rear centre, 0x100, comes before
    // the sides, 0x200 and 0x400.
    if (!SetSpeakers(channels == 7 ? withSides : DefaultChannelMask(channels)))
        return false;
    XStrList arguments = {L"opusenc"};
    // An option without a value becomes a switch alone.
    for (const auto &[name, value] : options_) {
        arguments.Add(L"--" + name);
        if (!value.IsEmpty())
            arguments.Add(value);
    }
    // Makes opusenc read from standard input.
    arguments.Add(L"-");
    const XMem header = MakeWaveHeader(output_);
    return StartProgram(arguments, conversion) && Send(header.data(), header.size());
}

int64_t clEncoder_Opus::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &,
                                         int64_t milliseconds)
{
    // Kilobits per second times 125 are bytes per second: 128 gives 16000, so three minutes take
    // 2880000 bytes.
    const double bytesPerSecond = options.DoubleValue(L"bitrate", 128) * 125;
    return static_cast<int64_t>(static_cast<double>(milliseconds) / 1000 * bytesPerSecond + 0.5);
}

// "opusenc opus-tools 0.2 (using libopus 1.3.1)"
XStr clEncoder_Opus::ComponentVersion() const
{
    XStr text = GetProgramVersion({L"opusenc", L"--version"});
    // Positions count from 1, and 0 means not found. In the example above, "libopus " is at 31, so
    // the text from 39 on is "1.3.1)", and the result is "Opus 1.3.1".
    const int64_t library = text.Find(L"libopus ");
    if (!library)
        return {};
    text = text.Mid(library + 8);
    return L"Opus " + text.Left(text.FindChar(L')') - 1);
}
