// Converts WAV files to AAC, for encoders that run an external program.

#include "aac_file.h"
#include "fdk_output.h"
#include "gapless_info.h"
#include "options.h"

#include "audio/loudness/ebu_r128.h"
#include "wave_input/wave_input.h"

#include <cmath>
#include <csignal>
#include <cstdio>

// Prefers fdkaac whenever it is installed and takes the format. FFmpeg's encoder is used for the
// rest, such as 4 channels, and makes AAC-LC only. That is why another profile is refused if
// fdkaac is missing.
static std::unique_ptr<AACOutput> OpenOutput(const AACOptions &options, uint32_t channels,
                                             uint32_t sampleRate)
{
    const bool hasFDK = FDKOutput::IsInstalled();
    if (hasFDK && FDKOutput::Supports(channels, sampleRate))
        return std::make_unique<FDKOutput>(options, channels, sampleRate);
    if (!hasFDK && options.Profile != AACProfile::LC)
        throw std::runtime_error("HE-AAC needs the package fdkaac.");
    return std::make_unique<AACFile>(options, channels, sampleRate);
}

static void Convert(const AACOptions &options)
{
    // The letter e closes the file in programs started later, so fdkaac doesn't inherit it.
    std::FILE *const input = options.Input == "-" ? stdin : fopen(options.Input.c_str(), "rbe");
    if (!input)
        throw std::runtime_error("Unable to open " + options.Input);
    WaveInput wave(input, options.IgnoresLength ? WaveInput::Length::UntilEndOfInput
                                                : WaveInput::Length::FromHeader);

    const std::unique_ptr<AACOutput> file = OpenOutput(options, wave.Channels(), wave.SampleRate());
    clEBUR128 loudness =
        MakeLoudnessMeter(XWaveFormat(static_cast<uint16_t>(wave.Channels()), wave.SampleRate(), 16));
    std::vector<double> samples(AACOutput::FramesPerPacket * wave.Channels());
    // Reads until no frames are left. The blocks have the size that Add demands, and both
    // consumers get the same samples.
    while (const size_t frames = wave.Read(samples.data(), AACOutput::FramesPerPacket)) {
        file->Add(samples.data(), frames);
        if (options.WritesSoundCheck)
            loudness.AddFrames(samples.data(), frames);
    }
    const GaplessInfo gapless = file->Finish();
    // A stream has no boxes or tags to correct, so its gapless information is dropped.
    if (options.IsStream())
        return;
    // The gain is the one that brings the measured loudness to this level. If it can't be
    // determined, it is NaN, and an empty text then leaves out the tag.
    constexpr double targetLoudness = -18;
    const double gain = clEBUR128::GainFromBlocks(loudness.Blocks(), targetLoudness);
    WriteGaplessInfo(PathFromOS(options.Output), gapless, wave.SampleRate(),
                     options.WritesSoundCheck && !std::isnan(gain) ? clEBUR128::ITunNormText(gain) : XStr());
}

int main(int count, char **arguments)
{
    signal(SIGXFSZ, SIG_IGN);   // so that exceeding the file size limit is an ordinary write error
    // Keeps notes and warnings of the library out of the error output, where the calling program
    // may look for the reason of a failure.
    av_log_set_level(AV_LOG_ERROR);
    try {
        Convert(ParseOptions(count, arguments));
        return 0;
    } catch (const std::exception &error) {
        fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
