#pragma once

#include "core/process/helper_program.h"
#include "core/threads/events.h"
#include "effects/bases/block_effect.h"
#include "effects/plugins/protocol.h"

#include <optional>

// The base class of effects that process the audio with a plug-in in a helper program. If the plug-in crashes
// or hangs, only that program ends, and the conversion fails with a message.
class HostedEffect : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::SetsLevel ||   // it may be a limiter
               name == Property::ChangesLevel || name == Property::NeedsAllChannels ||
               BlockEffect::Get(name, value);
    }
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    explicit HostedEffect(const wchar_t *kind) : kind_(kind) {}

    XStr plugInName_;   // for messages

    XStrList ProcessCommand() const;   // the arguments that every helper takes
    // Starts the helper and returns the format in which the plug-in works.
    std::optional<PlugInFormat> Negotiate(const XStrList &arguments, const std::string &state);
    bool SetOutputChannels(STQxEncoderFluid &conversion, const PlugInFormat &format);
    // Replaces the audio of the block by the plug-in's output. The input must have the plug-in's number of
    // channels. The first blocks can get shorter, and the last one gets the rest.
    bool Render(const XAudioBlock &audio, STQxAudioBlock &block);

private:
    bool Send(PlugInCommand command, const void *bytes = nullptr, size_t count = 0);
    bool Receive(void *bytes, size_t count) { return !count || helper_->Read(bytes, count) == count; }
    bool ProcessAudio(const XAudioBlock &audio);
    bool Flush(const XWaveFormat &format);
    bool ReceiveAudio(size_t count);
    bool ReceiveTail();
    bool ReceiveClipped();
    bool HandleError();

    const XStr kind_;
    XEvent quit_;
    std::optional<HelperProgram> helper_;
    XMem audio_;
    uint32_t latencyFrames_ = 0;   // of the plug-in
    uint32_t droppedFrames_ = 0;   // that were already discarded because of the latency
};
