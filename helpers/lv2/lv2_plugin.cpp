/*
 * Runs an effect as one or more LV2 instances and maps their ports to a flat list of channels. The
 * state is passed to each instance when it is created, so SetState has to come before Start.
 */
#include "lv2_plugin.h"

void LV2Plugin::SetState(const std::string &json)
{
    state_ = LV2State::FromJSON(XJSON::Parse(XStr::FromUTF8(json)).value_or(XJSON::AnyType()));
}

Plugin::Channels LV2Plugin::Start(uint32_t sampleRate, uint32_t channels)
{
    const auto isMono = [](const LV2Instance &instance) {
        return instance.Inputs.size() == 1 && instance.Outputs.size() == 1;
    };
    // The ports are known only after the first instance exists. For two channels, a mono effect
    // gets two instances and a stereo effect keeps one.
    do {
        const LV2Instance &instance = instances_.emplace_back(world_, plugin_, sampleRate, state_);
        inputs_.insert(inputs_.end(), instance.Inputs.begin(), instance.Inputs.end());
        outputs_.insert(outputs_.end(), instance.Outputs.begin(), instance.Outputs.end());
    } while (isMono(instances_.front()) && instances_.size() < channels);
    return {static_cast<uint32_t>(inputs_.size()), static_cast<uint32_t>(outputs_.size())};
}

void LV2Plugin::Process()
{
    for (LV2Instance &instance : instances_)
        instance.Run();
}
