#pragma once

#include "instance.h"

#include <list>

// An LV2 effect. A mono effect has one instance for each channel.
class LV2Plugin : public Plugin
{
public:
    LV2Plugin(LV2World &world, const LilvPlugin *plugin) : world_(world), plugin_(plugin) {}

    void SetState(const std::string &json) override;
    Channels Start(uint32_t sampleRate, uint32_t channels) override;
    float *Input(uint32_t channel) override { return inputs_[channel]; }
    const float *Output(uint32_t channel) override { return outputs_[channel]; }
    void Process() override;
    double Latency() const override { return instances_.front().Latency(); }

private:
    LV2World &world_;
    const LilvPlugin *const plugin_;
    LV2State state_;
    std::list<LV2Instance> instances_;
    std::vector<float *> inputs_, outputs_;   // of all instances, by channel
};
