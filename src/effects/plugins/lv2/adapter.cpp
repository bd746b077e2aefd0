/*
 * Connects the general helper protocol with LV2. Set keeps the plug-in's path, Begin sends the
 * saved state to the helper and learns the channel count, and Process mixes each block to that
 * count before it is rendered. The self-test loads the listed effects in helpers of their own.
 */
#include "effects/plugins/lv2/adapter.h"

#include "audio/channel_mixer.h"
#include "effects/plugins/hosted_effect.h"
#include "effects/plugins/lv2/world.h"

namespace
{

constexpr const wchar_t *HelperName = L"vellumsong-lv2";

class clDSP_AudioUnitAdapter : public HostedEffect
{
public:
    clDSP_AudioUnitAdapter() : HostedEffect(L"LV2") {}

    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &) override;
    bool Process(STQxAudioBlock &block) override;

    XStr path_;
    uint16_t channels_ = 0;   // input channels of the plug-in
    XAudioChannelMixer mixer_;
};

// The helper checks whether the plug-in is installed, because it reads its description anyway.
bool clDSP_AudioUnitAdapter::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::PlugIn)
        return HostedEffect::Set(name, value);
    path_ = value.Text1;
    // "{AU}:Maker:Effect:Echo" gives "Echo".
    plugInName_ = path_.Mid(path_.ReverseFindChar(L':') + 1);
    return true;
}

bool clDSP_AudioUnitAdapter::Begin(STQxEncoderFluid &conversion, const XListElementValue &)
{
    const LV2State state = LV2State::FromText(optionText_);
    XStrList arguments = {HelperName};
    arguments.Append(ProcessCommand());
    // Text that cannot be decoded leaves the URI empty, so the path goes along as a second way to
    // identify the plug-in.
    arguments.Append({L"--uri", state.URI.c_str(), L"--name", path_.c_str()});
    const auto format = Negotiate(arguments, state.ToJSON().ToString().ToUTF8());
    if (!format)
        return false;
    // This can differ from the source's channel count. Process needs it, since Render requires the
    // plug-in's own count.
    channels_ = static_cast<uint16_t>(format->InputChannels);
    return SetOutputChannels(conversion, *format);
}

bool clDSP_AudioUnitAdapter::Process(STQxAudioBlock &block)
{
    if (!mixer_.Mix(AudioOf(block), channels_))
        return Fail(L"Unsupported channel order", "Wrapper");
    // Mixing can clip before the plug-in sees the audio, so this is recorded in addition to the
    // clipping that the helper reports.
    hasClipped_ |= mixer_.OutputBlock().HasClipped;
    return Render(mixer_.OutputBlock(), block);
}

XStr SelfTestAudioUnits()
{
    LV2World world;
    const std::vector<LV2World::Effect> effects = world.ListEffects();
    // The plug-in pointers belong to the world, which must outlive this loop. The first failure
    // ends the test.
    for (const auto &[names, plugin] : effects) {
        const XStr uri = XStr::FromUTF8(lilv_node_as_uri(lilv_plugin_get_uri(plugin)));
        if (HelperProgram helper;
            !helper.Start({HelperName, L"test", L"--uri", uri.c_str()}) || !helper.Finish())
            return L"Loading LV2 plug-in failed\nUnit name: " + names.ShorterName;
    }
    // An empty text means success. Having nothing to test counts as a failure.
    return effects.empty() ? L"Unable to test LV2 - please install some LV2 effects and try again" : L"";
}

}   // namespace

PlugInHost LV2Host()
{
    return {"LV2", LV2Prefix, Effect<clDSP_AudioUnitAdapter>(L"Audio Unit Adapter"), ListLV2PlugIns,
            SelfTestAudioUnits};
}
