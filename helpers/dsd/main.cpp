// Converts a WAV file on standard input to a DSF file. The "DSD" encoder runs this program.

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

// Only one form of command line is accepted: the one that users' stored settings contain.
static Options ParseOptions(int count, char **arguments)
{
    constexpr std::string_view form[] = {"", "-t", "wav", "-", "--no-glob", "", "rate", "-v", "", "sdm"};
    bool isValid = count == std::ssize(form);
    for (int i = 1; i < count && isValid; ++i)
        isValid = form[i].empty() || form[i] == arguments[i];
    if (!isValid)
        throw std::runtime_error("Usage: vellumsong-dsd -t wav - --no-glob FILE rate -v RATE sdm");

    constexpr uint32_t minRate = 2822400;
    const uint32_t rate = std::strtoul(arguments[8], nullptr, 10);
    if (rate % minRate != 0 || !std::has_single_bit(rate / minRate) || rate / minRate > 32)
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

    // Each channel is encoded by its own thread while the next samples are read.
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
    signal(SIGXFSZ, SIG_IGN);   // so that writing past the file size limit fails like writing to a full disk
    try {
        Convert(ParseOptions(count, arguments));
        return 0;
    } catch (const std::exception &error) {
        fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
