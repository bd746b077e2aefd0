#pragma once

#include "core/process/helper_program.h"
#include "core/threads/events.h"
#include "effects/bases/block_effect.h"
#include "effects/plugins/protocol.h"

#include <optional>

// The base of the effects that send the audio through a plug-in in a helper program. A plug-in that crashes
// or hangs ends that program, and so fails the file with a message.
class HostedEffect : public BlockEffect
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    explicit HostedEffect(const wchar_t *kind) : kind_(kind) {}

    XStr plugInName_;   // for messages

    XStrList ProcessCommand() const;   // the arguments that every helper takes
    // Starts the helper, and answers the format in which the plug-in works.
    std::optional<PlugInFormat> Negotiate(const XStrList &arguments, const std::string &state);
    bool AcceptOutput(STQxEncoderFluid &fluid, const PlugInFormat &format);
    // Gives the block what the plug-in makes of the audio, which has the plug-in's number of channels. The
    // first blocks give less, the last one gives the rest.
    bool Render(const XAudioBlock &audio, STQxAudioBlock &block);

private:
    bool Send(PlugInCommand command, const void *bytes = nullptr, size_t count = 0);
    bool Receive(void *bytes, size_t count) { return !count || helper_->Read(bytes, count) == count; }
    bool Exchange(const XAudioBlock &audio);
    bool Flush(const XWaveFormat &format);
    bool ReceiveAudio(size_t count);
    bool ReceiveTail();
    bool HandleError();

    const XStr kind_;
    XEvent quit_;
    std::optional<HelperProgram> helper_;
    XMem audio_;
    uint32_t late_ = 0;      // frames by which the helper's audio is late
    uint32_t dropped_ = 0;   // those of them that came already
};
