/*
 * Talks to a helper process that runs the plug-in, by writing commands and reading the replies in
 * a fixed order. Negotiate starts the helper and has to succeed before Render is called for the
 * blocks of the stream. The last block also collects the delayed output, an optional tail and the
 * clipping flag. Each reply must be read completely before the next command, or both sides lose
 * step. Failures during rendering end in HandleError.
 */
#include "effects/plugins/hosted_effect.h"

#include "audio/speaker_layout.h"
#include "core/settings/settings.h"

#include <algorithm>

bool HostedEffect::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::EventQuit)
        return BlockEffect::Set(name, value);
    // The event has to be opened before Negotiate, which hands its descriptor to the helper
    // object.
    if (!value.Text1.IsEmpty())
        quit_.Open(value.Text1);
    return true;
}

XStrList HostedEffect::ProcessCommand() const
{
    XStrList command = {L"process", L"--protocol", L"chunked", L"--bits"};
    command.Add(XStr::Printf(L"%u", input_->wBitsPerSample));
    // 3 is the WAVE format tag for IEEE floating point samples.
    if (input_.IsFloat())
        command.Append({L"--formattag", L"3"});
    return command;
}

std::optional<PlugInFormat> HostedEffect::Negotiate(const XStrList &arguments, const std::string &state)
{
    if (!helper_.emplace().Start(
            arguments, {.FeedInput = true, .CatchOutput = true, .QuitDescriptor = quit_.Descriptor()})) {
        Fail(L"Could not start worker", "BeginConversion");
        return std::nullopt;
    }
    const uint32_t channels = input_->nChannels;
    const uint32_t mask = SpeakersOf(input_);
    // Proposes the source's layout for both input and output. The reply overwrites this structure
    // with what the plug-in accepts.
    PlugInFormat format = {input_->nSamplesPerSec, channels, mask, channels, mask};
    if (Send(PlugInCommand::State, state.data(), state.size()) &&
        Send(PlugInCommand::Format, &format, sizeof format) && Receive(&format, sizeof format))
        return format;
    // A stopped helper is no error, so it gets no message.
    if (!helper_->WasStopped())
        Fail(L"Could not negotiate audio format", "BeginConversion");
    HandleError();
    return std::nullopt;
}

bool HostedEffect::SetOutputChannels(STQxEncoderFluid &conversion, const PlugInFormat &format)
{
    constexpr uint32_t maxChannels = 256;
    // Nothing here resamples, so the rate must stay the same. Zero channels or more than 256 are
    // refused before the count is narrowed to 16 bits.
    if (format.SampleRate != input_->nSamplesPerSec || format.OutputChannels == 0 ||
        format.OutputChannels > maxChannels)
        return Fail(kind_ + L" refused audio format", "BeginConversion");
    if (format.OutputChannels != input_->nChannels) {
        XWaveFormat output = input_;
        output.SetChannels(static_cast<uint16_t>(format.OutputChannels));
        StateSpeakers(output, format.OutputMask);
        ChangeFormat(conversion, output);
    }
    return true;
}

bool HostedEffect::Render(const XAudioBlock &audio, STQxAudioBlock &block)
{
    // The block will point into this buffer, so its data is valid only until the next call.
    audio_.clear();
    // The flush needs the latency that was reported for the last real audio, so it comes second.
    // Tail and clipping are requested after it.
    if (!ProcessAudio(audio) || (block.Last && !Flush(audio.Format)))
        return HandleError();
    if (block.Last && XRegistry::GetDWORD(L"DSPProcessTail") && !ReceiveTail())
        return HandleError();
    if (block.Last && !ReceiveClipped())
        return HandleError();
    block.Data = audio_.data();
    block.Length = static_cast<uint32_t>(audio_.size());
    return true;
}

// Appends the output to audio_, without the frames that the latency adds before the stream.
bool HostedEffect::ProcessAudio(const XAudioBlock &audio)
{
    // On the last block, audio_ already holds output when the flush calls this again. Frames may
    // only be discarded from the part that begins here.
    const size_t start = audio_.size();
    // The reply has as many frames as were sent, followed by the current latency.
    if (!Send(PlugInCommand::Process, audio.Data(), audio.Used) ||
        !ReceiveAudio(size_t{audio.Frames()} * output_->nBlockAlign) ||
        !Receive(&latencyFrames_, sizeof latencyFrames_))
        return false;
    // With a latency of 1000 and blocks of 600 frames, the first call drops 600 frames, the second
    // 400 and later ones none. The inner minimum keeps the unsigned subtraction from wrapping if
    // the plug-in lowers its latency below what was already dropped.
    const uint32_t discarded =
        std::min(latencyFrames_ - std::min(latencyFrames_, droppedFrames_), audio.Frames());
    const auto first = audio_.begin() + static_cast<std::ptrdiff_t>(start);
    audio_.erase(first, first + static_cast<std::ptrdiff_t>(size_t{discarded} * output_->nBlockAlign));
    droppedFrames_ += discarded;
    return true;
}

// Sends silence, so that the plug-in returns the delayed rest of its output. It may report a higher latency
// while it processes this.
bool HostedEffect::Flush(const XWaveFormat &format)
{
    // ProcessAudio updates latencyFrames_. If it grows from 1000 to 1200 during the first round, a
    // second round sends the other 200 frames.
    for (uint32_t sent = 0; sent < latencyFrames_;) {
        XAudioBlock silence;
        if (!silence.SetFormatAndAllocateFrames(latencyFrames_ - sent, format))
            return false;
        silence.FillSilence();
        silence.Used = silence.Capacity();
        // Must be stored before the call below, which may raise latencyFrames_. Stored afterwards,
        // the increase would never be sent.
        sent = latencyFrames_;
        if (!ProcessAudio(silence))
            return false;
    }
    return true;
}

bool HostedEffect::Send(PlugInCommand command, const void *bytes, size_t count)
{
    // The header states the size of the data that follows, which is 0 for commands without data.
    const PlugInCommandHeader header = {command, static_cast<uint32_t>(count)};
    return helper_->Write(&header, sizeof header) && helper_->Write(bytes, count);
}

bool HostedEffect::ReceiveAudio(size_t count)
{
    const size_t start = audio_.size();
    audio_.resize(start + count);
    return Receive(audio_.data() + start, count);
}

bool HostedEffect::ReceiveTail()
{
    uint32_t length;
    // Caps the length that the helper reports, so that the buffer cannot grow beyond
    // MaxTailSeconds of audio. The result is then aligned to the output format.
    const int64_t limit = output_.MSToBytes(int64_t{MaxTailSeconds} * 1000);
    return Send(PlugInCommand::Tail) && Receive(&length, sizeof length) &&
           ReceiveAudio(static_cast<size_t>(output_.AlignBytes(std::min<int64_t>(length, limit))));
}

bool HostedEffect::ReceiveClipped()
{
    uint32_t clipped;
    if (!Send(PlugInCommand::Clipped) || !Receive(&clipped, sizeof clipped))
        return false;
    // Once set, the flag stays set for later blocks.
    hasClipped_ |= clipped != 0;
    return true;
}

// Text that the helper and its plug-in have printed is reported only here, after a failure.
bool HostedEffect::HandleError()
{
    constexpr uint32_t endTimeMs = 2000;
    constexpr size_t maxLines = 20;
    // After a stop, the conversion ends without an error message.
    if (helper_->WasStopped())
        return false;
    Fail(XStr::Printf(L"The %s plug-in '%s' has failed.", kind_, plugInName_));
    // The exit has to be awaited before WasTooSlow can tell a helper that hangs from one that
    // ended by itself.
    helper_->Finish(endTimeMs);
    XStrList lines = helper_->TakeErrorLines();
    if (!helper_->WasTooSlow())
        lines.Add(L"Worker process terminated prematurely.");
    if (lines.IsEmpty())
        lines.Add(kind_ + L" processing failure.");
    // Reports only the last 20 lines: for 50 lines, it begins at index 30. The minimum prevents a
    // wrap below zero for shorter output.
    for (size_t i = lines.Count() - std::min(lines.Count(), maxLines); i < lines.Count(); ++i)
        Fail(lines[i], "HandleError");
    return false;
}
