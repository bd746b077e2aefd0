// Converts WAV files to AAC, for encoders that run an external program.

#include "aac_file.h"
#include "gapless_info.h"
#include "options.h"

#include "audio/loudness/ebu_r128.h"
#include "wave_input/wave_input.h"

#include <csignal>
#include <cstdio>

static void Convert(const AACOptions &options)
{
    std::FILE *const input = options.Input == "-" ? stdin : fopen(options.Input.c_str(), "rbe");
    if (!input)
        throw std::runtime_error("Unable to open " + options.Input);
    WaveInput wave(input, options.IgnoresLength ? WaveInput::Length::UntilEndOfInput
                                                : WaveInput::Length::FromHeader);

    AACFile file(options, wave.Channels(), wave.SampleRate());
    clEBUR128 loudness(wave.Channels(), wave.SampleRate());
    std::vector<double> samples(AACFile::FramesPerPacket * wave.Channels());
    while (const size_t frames = wave.Read(samples.data(), AACFile::FramesPerPacket)) {
        file.Add(samples.data(), frames);
        if (options.WritesSoundCheck)
            loudness.AddFrames(samples.data(), frames);
    }
    const GaplessInfo gapless = file.Finish();
    if (options.Output.ends_with(".aac"))
        return;
    constexpr double TargetLoudness = -18;
    const double gain = clEBUR128::GainFromBlocks(loudness.Blocks(), TargetLoudness);
    WriteGaplessInfo(PathFromOS(options.Output), gapless, wave.SampleRate(),
                     options.WritesSoundCheck ? clEBUR128::ITunNormText(gain) : XStr());
}

int main(int count, char **arguments)
{
    signal(SIGXFSZ, SIG_IGN);   // so that exceeding the file size limit is an ordinary write error
    av_log_set_level(AV_LOG_ERROR);
    try {
        Convert(ParseOptions(count, arguments));
        return 0;
    } catch (const std::exception &error) {
        fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
