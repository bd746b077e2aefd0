// Makes DSD files of WAV files, for the encoder that runs a program.

#include "channel.h"
#include "dsf_file.h"
#include "source.h"

#include <bit>
#include <csignal>
#include <cstdio>
#include <future>
#include <stdexcept>

struct Options {
    std::string Output;
    uint32_t SampleRate;
};

// The command line is always of one form: stored settings have it.
static Options ParseOptions(int count, char **arguments)
{
    constexpr std::string_view Form[] = {"", "-t", "wav", "-", "--no-glob", "", "rate", "-v", "", "sdm"};
    bool isRight = count == std::ssize(Form);
    for (int i = 1; i < count && isRight; ++i)
        isRight = Form[i].empty() || Form[i] == arguments[i];
    if (!isRight)
        throw std::runtime_error("Usage: vellumsong-dsd -t wav - --no-glob FILE rate -v RATE sdm");

    constexpr uint32_t Lowest = 2822400;
    const uint32_t rate = std::strtoul(arguments[8], nullptr, 10);
    if (rate % Lowest != 0 || !std::has_single_bit(rate / Lowest) || rate / Lowest > 32)
        throw std::runtime_error("The rate is to be 2822400, or that doubled up to five times.");
    return {arguments[5], rate};
}

static void Convert(const Options &options)
{
    Source source;
    const uint32_t ratio = options.SampleRate / source.SampleRate();
    if (ratio == 0)
        throw std::runtime_error("The sample rate of the input is too high.");
    DSFFile file(PathFromOS(options.Output), source.Channels(), options.SampleRate);
    std::vector<Channel> channels(source.Channels(), Channel(std::countr_zero(ratio)));

    // Every channel has a thread, which works while the next samples are read.
    std::vector<std::future<XMem>> working;
    const auto finish = [&] {
        std::vector<XMem> bytes;
        for (std::future<XMem> &channel : working)
            bytes.push_back(channel.get());
        file.Add(bytes);
        working.clear();
    };
    const auto encode = [&](std::vector<std::vector<float>> samples) {
        finish();
        for (size_t i = 0; i < channels.size(); ++i)
            working.push_back(
                std::async(std::launch::async, &Channel::Encode, &channels[i], std::move(samples[i])));
    };
    uint64_t frames = 0;
    for (auto samples = source.Read(); !samples.front().empty(); samples = source.Read()) {
        frames += samples.front().size();
        encode(std::move(samples));
    }
    if (frames == 0)
        throw std::runtime_error("The input has no sound.");
    encode({channels.size(), std::vector<float>(channels.front().Delay() / ratio + 1)});
    finish();
    file.Finish(frames * ratio);
}

int main(int count, char **arguments)
{
    signal(SIGXFSZ, SIG_IGN);   // a file that outgrows its limit is an error, as a full disk is
    try {
        Convert(ParseOptions(count, arguments));
        return 0;
    } catch (const std::exception &error) {
        fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
