#include "effects/plugins/vst/adapter.h"

#include "core/process/helper_program.h"
#include "core/settings/settings.h"
#include "core/threads/events.h"
#include "effects/bases/block_effect.h"
#include "effects/plugins/vst/installed.h"
#include "effects/plugins/vst/protocol.h"

#include <algorithm>

namespace
{

class clDSP_VSTAdapter : public BlockEffect
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &) override;
    bool Process(STQxAudioBlock &block) override;
    bool StartHelper();
    bool Accept(STQxEncoderFluid &fluid, const VSTFormat &format);
    bool Send(VSTCommand command, const void *bytes = nullptr, size_t count = 0);
    bool Receive(void *bytes, size_t count) { return !count || helper_->Read(bytes, count) == count; }
    bool ReceiveAudio(size_t count);
    bool ReceiveTail();
    bool HandleError();

    std::optional<QXVSTEffect> effect_;
    XEvent quit_;
    std::optional<HelperProgram> helper_;
    XMem audio_;
};

bool clDSP_VSTAdapter::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::PlugIn) {
        effect_ = QXVSTTools::find(value.Text1);
        return effect_.has_value();
    }
    if (name != Property::EventQuit)
        return BlockEffect::Set(name, value);
    if (!value.Text1.IsEmpty())
        quit_.Open(value.Text1);
    return true;
}

bool clDSP_VSTAdapter::StartHelper()
{
    XStrList command = {L"process", L"--protocol", L"chunked", L"--bits"};
    command.Add(XStr::Printf(L"%u", input_->wBitsPerSample));
    if (input_.IsFloat())
        command.Append({L"--formattag", L"3"});
    return effect_ && helper_.emplace().Start(
                          effect_->helperArguments(command),
                          {.FeedInput = true, .CatchOutput = true, .QuitDescriptor = quit_.Descriptor()});
}

bool clDSP_VSTAdapter::Begin(STQxEncoderFluid &fluid, const XListElementValue &)
{
    std::string state;
    if (!Base64Decode(optionText_.ToUTF8(), state))
        return Fail(L"The settings of the VST effect are damaged", "BeginConversion");
    if (!StartHelper())
        return Fail(L"Could not start worker", "BeginConversion");

    const uint32_t channels = input_->nChannels;
    const uint32_t mask = channels == 1 ? 4 : channels == 2 ? 3 : input_->dwChannelMask;
    VSTFormat format = {input_->nSamplesPerSec, channels, mask, channels, mask};
    if (Send(VSTCommand::State, state.data(), state.size()) &&
        Send(VSTCommand::Format, &format, sizeof format) && Receive(&format, sizeof format))
        return Accept(fluid, format);
    if (!helper_->WasStopped())
        Fail(L"Could not negotiate audio format", "BeginConversion");
    return HandleError();
}

bool clDSP_VSTAdapter::Accept(STQxEncoderFluid &fluid, const VSTFormat &format)
{
    constexpr uint32_t MostChannels = 256;
    if (format.SampleRate != input_->nSamplesPerSec || format.InputChannels != input_->nChannels ||
        format.OutputChannels == 0 || format.OutputChannels > MostChannels) {
        Fail(L"VST refused audio format", "BeginConversion");
        if (format.InputChannels != input_->nChannels)
            Fail(format.InputChannels == 1   ? XStr(L"VST expects 1 channel (mono)")
                 : format.InputChannels == 2 ? XStr(L"VST expects 2 channels (stereo)")
                                             : XStr::Printf(L"VST expects %u channels", format.InputChannels),
                 "BeginConversion");
        return false;
    }
    if (format.OutputChannels != input_->nChannels) {
        XWaveFormat output = input_;
        output.SetChannels(static_cast<uint16_t>(format.OutputChannels));
        if (output.IsExtensible())
            output.SetChannelMask(format.OutputMask);
        ChangeFormat(fluid, output);
    }
    return true;
}

bool clDSP_VSTAdapter::Process(STQxAudioBlock &block)
{
    audio_.clear();
    uint32_t unused;
    if (!Send(VSTCommand::Process, block.Data, block.Length) ||
        !ReceiveAudio(size_t{block.Length} / input_->nBlockAlign * output_->nBlockAlign) ||
        !Receive(&unused, sizeof unused))
        return HandleError();
    if (block.Last && XRegistry::GetDWORD(L"DSPProcessTail") && !ReceiveTail())
        return HandleError();
    block.Data = audio_.data();
    block.Length = static_cast<uint32_t>(audio_.size());
    return true;
}

bool clDSP_VSTAdapter::Send(VSTCommand command, const void *bytes, size_t count)
{
    const VSTCommandHeader header = {command, static_cast<uint32_t>(count)};
    return helper_->Write(&header, sizeof header) && helper_->Write(bytes, count);
}

bool clDSP_VSTAdapter::ReceiveAudio(size_t count)
{
    const size_t start = audio_.size();
    audio_.resize(start + count);
    return Receive(audio_.data() + start, count);
}

bool clDSP_VSTAdapter::ReceiveTail()
{
    uint32_t length;
    const int64_t limit = output_.MSToBytes(int64_t{VSTLongestTailSeconds} * 1000);
    return Send(VSTCommand::Tail) && Receive(&length, sizeof length) &&
           ReceiveAudio(static_cast<size_t>(output_.AlignBytes(std::min<int64_t>(length, limit))));
}

// What the helper and its plug-in have printed counts as errors only now that it has failed.
bool clDSP_VSTAdapter::HandleError()
{
    constexpr uint32_t EndTimeMs = 2000;
    constexpr size_t MostLines = 20;
    if (helper_->WasStopped())
        return false;
    helper_->Finish(EndTimeMs);
    XStrList lines = helper_->TakeErrorLines();
    if (!helper_->WasTooSlow())
        lines.Add(L"Worker process terminated prematurely.");
    if (lines.IsEmpty())
        lines.Add(L"VST processing failure.");
    for (size_t i = lines.Count() - std::min(lines.Count(), MostLines); i < lines.Count(); ++i)
        Fail(lines[i], "HandleError");
    return false;
}

std::vector<PlugIn> ListVSTPlugIns()
{
    std::vector<PlugIn> plugIns;
    for (const QXVSTEffect &effect : QXVSTTools::listVST())
        plugIns.push_back({effect.chainPath(), effect.shownName(), effect.name});
    return plugIns;
}

XStr SelfTestVSTHost()
{
    const std::vector<QXVSTEffect> effects = QXVSTTools::listVST();
    if (effects.empty())
        return L"No VST found, cannot test";
    return std::ranges::any_of(effects, &QXVSTEffect::testIfLoads) ? L""
                                                                   : L"Could not load any VST in x86 host";
}

}   // namespace

PlugInHost VSTHost()
{
    return {"VST", VSTPrefix, Effect<clDSP_VSTAdapter>(L"VST Adapter"), ListVSTPlugIns, SelfTestVSTHost};
}
