/*
 * Serves the chunked effect protocol: it reads a header and its data, lets a session act on them,
 * and returns audio in the sample format given on the command line. Commands may carry any number
 * of frames while the plug-in gets only full blocks, so input waits in one queue and output in
 * another. A format must be agreed before audio or a tail request is accepted. Replies are flushed
 * before the next command is read, and failures end the process.
 */
#include "plugin_host/processing.h"

#include "audio/sample_view.h"
#include "effects/plugins/protocol.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace
{

// Until the tail is requested, the frames waiting in pendingInput_ and those left in rendered_ add
// up to BlockFrames after each audio command. If the first command has 1500 frames, one block is
// rendered, 1500 of the 2048 available frames are sent, and 476 input frames and 548 output frames
// remain.
class Session
{
public:
    Session(Plugin &plugin, FILE *replies, uint16_t bits, bool isFloat)
        : plugin_(plugin), replies_(replies), bits_(bits), isFloat_(isFloat)
    {
    }

    void HandleCommand(PlugInCommand command, std::string &data);

private:
    void NegotiateFormat(const std::string &data);
    void Process(std::string &audio);
    void SendTail();
    uint32_t ReadLatency() const;
    void Render(const double *samples);
    void SendRendered(size_t samples);
    void Send(const void *bytes, size_t count) { std::fwrite(bytes, 1, count, replies_); }
    void SendNumber(uint32_t number) { Send(&number, sizeof number); }
    XWaveFormat FormatOf(uint32_t channels, uint32_t sampleRate) const;

    Plugin &plugin_;
    FILE *const replies_;
    const uint16_t bits_;
    const bool isFloat_;
    XWaveFormat input_, output_;
    std::vector<double> pendingInput_;   // input samples that don't fill a block yet
    std::vector<float> rendered_;
    std::optional<uint32_t> latency_;   // of the plug-in, after its first block
    XMem bytes_;
    // Accumulates over all replies and is not reset when it is queried.
    bool hasClipped_ = false;
};

void Session::HandleCommand(PlugInCommand command, std::string &data)
{
    // Audio and tail requests end in the failure below while input_ has no channels, because the
    // methods for them divide by sizes taken from the formats.
    if (command == PlugInCommand::State) {
        const Watchdog watchdog;
        if (!data.empty())
            plugin_.SetState(data);
    } else if (command == PlugInCommand::Format && data.size() == sizeof(PlugInFormat)) {
        NegotiateFormat(data);
    } else if (command == PlugInCommand::Process && input_->nChannels) {
        Process(data);
    } else if (command == PlugInCommand::Tail && input_->nChannels) {
        SendTail();
    } else if (command == PlugInCommand::Clipped) {
        SendNumber(hasClipped_);
    } else {
        Fail("Unexpected command");
    }
    // The stream is buffered, so without the flush a client that waits for the reply before it
    // sends more would wait forever.
    if (std::fflush(replies_) != 0 || std::ferror(replies_))
        Fail("Could not send the reply");
}

XWaveFormat Session::FormatOf(uint32_t channels, uint32_t sampleRate) const
{
    XWaveFormat format(static_cast<uint16_t>(channels), sampleRate, bits_);
    if (isFloat_)
        format.SetFormatTag(FormatTag::Float);
    return format;
}

void Session::NegotiateFormat(const std::string &data)
{
    const Watchdog watchdog;
    PlugInFormat offer;
    std::memcpy(&offer, data.data(), sizeof offer);
    const auto [inputs, outputs] = plugin_.Start(offer.SampleRate, offer.InputChannels);
    if (!inputs || !outputs)
        Fail("The plug-in is no effect: it lacks audio inputs or outputs");
    // The plug-in may use other channel counts than those offered, so both formats follow its
    // answer.
    input_ = FormatOf(inputs, offer.SampleRate);
    output_ = FormatOf(outputs, offer.SampleRate);
    // Keeps the offered speaker layout where the count is unchanged. If 6 channels are offered and
    // the plug-in uses 6 inputs and 2 outputs, the input keeps its mask and the output gets the
    // default one for 2.
    const auto maskOf = [&](uint32_t channels) {
        return channels == offer.InputChannels ? offer.InputMask
                                               : DefaultChannelMask(static_cast<uint16_t>(channels));
    };
    const PlugInFormat reply = {offer.SampleRate, inputs, maskOf(inputs), outputs, maskOf(outputs)};
    Send(&reply, sizeof reply);
    // The output starts with a block of silence, so that each reply can be as long as the audio in its
    // command.
    rendered_.assign(size_t{Plugin::BlockFrames} * outputs, 0);
}

// The latency is read only after the first block: a later change would shift the audio that follows.
uint32_t Session::ReadLatency() const
{
    constexpr double maxSeconds = 10;   // a higher latency is an error of the plug-in
    const double frames = plugin_.Latency();
    // NaN fails the comparison and gives 0, too. At 48000 Hz, up to 480000 frames are accepted.
    return frames > 0 && frames <= maxSeconds * output_->nSamplesPerSec ? static_cast<uint32_t>(frames) : 0;
}

// Processes a block and appends the output to rendered_.
void Session::Render(const double *samples)
{
    constexpr size_t frames = Plugin::BlockFrames;
    const uint32_t inputs = input_->nChannels, outputs = output_->nChannels;
    // Splits the interleaved samples into one buffer per channel: with two inputs, frame 3 of
    // channel 1 comes from index 3 * 2 + 1 = 7.
    for (uint32_t channel = 0; channel < inputs; ++channel) {
        float *const input = plugin_.Input(channel);
        for (size_t frame = 0; frame < frames; ++frame)
            input[frame] = static_cast<float>(samples[frame * inputs + channel]);
    }
    {
        // The scope is a single block, so the time limit does not apply to the length of the whole
        // audio.
        const Watchdog watchdog;
        plugin_.Process();
        if (!latency_)
            latency_ = ReadLatency();
    }
    const size_t start = rendered_.size();
    rendered_.resize(start + frames * outputs);
    for (uint32_t channel = 0; channel < outputs; ++channel) {
        const float *const output = plugin_.Output(channel);
        if (!std::all_of(output, output + frames, [](float sample) { return std::isfinite(sample); }))
            Fail("The plug-in gave samples that are no numbers");
        for (size_t frame = 0; frame < frames; ++frame)
            rendered_[start + frame * outputs + channel] = output[frame];
    }
}

// Counts single samples, not frames. There must be at least that many in rendered_, because they
// are read and erased without a check.
void Session::SendRendered(size_t samples)
{
    if (!samples)
        return;
    bytes_.resize(output_.SamplesToBytes(samples));
    hasClipped_ |= XSampleView(bytes_.data(), output_).SetSamples(0, samples, rendered_.data());
    Send(bytes_.data(), bytes_.size());
    rendered_.erase(rendered_.begin(), rendered_.begin() + static_cast<std::ptrdiff_t>(samples));
}

void Session::Process(std::string &audio)
{
    // Bytes after the last whole frame are ignored.
    const size_t frames = audio.size() / input_->nBlockAlign, pending = pendingInput_.size();
    pendingInput_.resize(pending + frames * input_->nChannels);
    XSampleView(audio.data(), input_)
        .GetSamples(0, pendingInput_.size() - pending, pendingInput_.data() + pending);
    const size_t block = size_t{Plugin::BlockFrames} * input_->nChannels;
    // The rendered blocks are erased together after the loop, so the remaining input is moved only
    // once.
    size_t done = 0;
    for (; pendingInput_.size() - done >= block; done += block)
        Render(&pendingInput_[done]);
    pendingInput_.erase(pendingInput_.begin(), pendingInput_.begin() + static_cast<std::ptrdiff_t>(done));
    // There is enough output for this, because the initial block of silence makes up for the input
    // that still waits, which is less than a block.
    SendRendered(frames * output_->nChannels);
    // The total delay of the output: the initial silence plus the latency of the plug-in, which
    // counts as 0 until a block has been rendered. A latency of 256 frames gives 1024 + 256 =
    // 1280.
    SendNumber(Plugin::BlockFrames + latency_.value_or(0));
}

// Few plug-ins report the length of their tail. So the plug-in processes silence until its output is silent,
// too. If that never happens, as with a noise generator, there is no tail.
void Session::SendTail()
{
    constexpr float silence = 1e-5F;         // -100 dB
    constexpr size_t maxPauseSeconds = 10;   // between two echoes
    // A second is measured in samples of all channels, like the size of rendered_: 96000 for
    // stereo at 48000 Hz.
    const size_t channels = output_->nChannels, second = output_->nSamplesPerSec * channels;
    // All audio has been processed, so the waiting samples are silence.
    pendingInput_.assign(size_t{Plugin::BlockFrames} * input_->nChannels, 0);
    // Both start at 0, because rendered_ can still hold output of the last audio command, which
    // belongs to the tail.
    size_t audible = 0, checked = 0;
    while (rendered_.size() < std::min(audible + maxPauseSeconds * second, MaxTailSeconds * second)) {
        Render(pendingInput_.data());
        // Rounds up to whole frames: if sample 5 of a stereo output is audible, audible becomes (5
        // / 2 + 1) * 2 = 6.
        for (; checked < rendered_.size(); ++checked)
            if (std::abs(rendered_[checked]) > silence)
                audible = (checked / channels + 1) * channels;
    }
    // Output that is still audible in the last second before the limit is taken as endless.
    if (audible >= (MaxTailSeconds - 1) * second)
        audible = 0;
    // The size in bytes goes first, so the reader knows how much audio follows, even if it is
    // none.
    SendNumber(static_cast<uint32_t>(output_.SamplesToBytes(audible)));
    SendRendered(audible);
}

}   // namespace

ProtocolStreams SeparateProtocolStreams()
{
    // The duplicates must exist before the standard streams are redirected below. They are
    // numbered from 3 to stay clear of the standard descriptors, and are closed in any program
    // that a plug-in executes.
    const ProtocolStreams streams = {fdopen(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3), "r"),
                                     fdopen(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3), "w")};
    if (!streams.Commands || !streams.Replies || !std::freopen("/dev/null", "r", stdin) ||
        dup2(STDERR_FILENO, STDOUT_FILENO) < 0)
        Fail("Could not set up the standard streams");
    return streams;
}

void ServeProtocol(Plugin &plugin, ProtocolStreams streams, const CommandLine &commandLine)
{
    const int bits = std::atoi(commandLine["--bits"].c_str());
    const bool isFloat = commandLine["--formattag"] == "3";
    if (commandLine["--protocol"] != "chunked")
        Fail("Unknown protocol");
    if (!IsSupportedSampleBits(static_cast<uint32_t>(bits), isFloat))
        Fail("Unsupported sample format");
    Session session(plugin, streams.Replies, static_cast<uint16_t>(bits), isFloat);
    std::string data;
    for (PlugInCommandHeader header; std::fread(&header, sizeof header, 1, streams.Commands) == 1;) {
        data.resize(header.Length);
        if (std::fread(data.data(), 1, data.size(), streams.Commands) != data.size())
            Fail("Incomplete command");
        session.HandleCommand(header.Command, data);
    }
}
