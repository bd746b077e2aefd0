/*
 * Makes VST plug-ins usable as effects in a conversion. Set resolves the chosen chain path to an
 * installed plug-in, Begin gives the helper the decoded settings and agrees on an audio format
 * with it, and Process then sends the blocks through Render. VSTHost joins this effect with the
 * functions that list and test plug-ins.
 */
#include "effects/plugins/vst/adapter.h"

#include "effects/plugins/hosted_effect.h"
#include "effects/plugins/vst/installed.h"

#include <algorithm>

namespace
{

class clDSP_VSTAdapter : public HostedEffect
{
public:
    clDSP_VSTAdapter() : HostedEffect(L"VST") {}

    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &) override;
    bool Process(STQxAudioBlock &block) override { return Render(AudioOf(block), block); }

    std::optional<QXVSTEffect> effect_;
};

bool clDSP_VSTAdapter::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::PlugIn)
        return HostedEffect::Set(name, value);
    // The path must match exactly. If nothing matches, the old effect and its name are dropped as
    // well, so no earlier choice lingers.
    effect_ = QXVSTTools::find(value.Text1);
    plugInName_ = effect_ ? effect_->name : XStr();
    return effect_.has_value();
}

bool clDSP_VSTAdapter::Begin(STQxEncoderFluid &conversion, const XListElementValue &)
{
    std::string state;
    if (!Base64Decode(optionText_.ToUTF8(), state))
        return Fail(L"The settings of the VST effect are damaged", "BeginConversion");
    // Set must have found a plug-in before this, as value() throws on an empty optional.
    const auto format = Negotiate(effect_.value().helperArguments(ProcessCommand()), state);
    if (!format)
        return false;
    // The plug-in may change the number of output channels, but its input must match the stream's.
    if (format->InputChannels == input_->nChannels)
        return SetOutputChannels(conversion, *format);
    Fail(L"VST refused audio format", "BeginConversion");
    return Fail(format->InputChannels == 1 ? XStr(L"VST expects 1 channel (mono)")
                : format->InputChannels == 2
                    ? XStr(L"VST expects 2 channels (stereo)")
                    : XStr::Printf(L"VST expects %u channels", format->InputChannels),
                "BeginConversion");
}

std::vector<PlugIn> ListVSTPlugIns()
{
    std::vector<PlugIn> plugIns;
    // The first item, the chain path, is what Set later looks up.
    for (const QXVSTEffect &effect : QXVSTTools::listVST())
        plugIns.push_back({effect.chainPath(), effect.shownName(), effect.name});
    return plugIns;
}

XStr SelfTestVSTHost()
{
    const std::vector<QXVSTEffect> effects = QXVSTTools::listVST();
    if (effects.empty())
        return L"No VST found, cannot test";
    // One plug-in that loads is enough, and the search stops there. An empty text means success.
    return std::ranges::any_of(effects, &QXVSTEffect::testIfLoads) ? L""
                                                                   : L"Could not load any VST in x86 host";
}

}   // namespace

PlugInHost VSTHost()
{
    return {"VST", VSTPrefix, Effect<clDSP_VSTAdapter>(L"VST Adapter"), ListVSTPlugIns, SelfTestVSTHost};
}
