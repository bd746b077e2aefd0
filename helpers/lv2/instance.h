#pragma once

#include "effects/plugins/lv2/world.h"
#include "plugin_host/plugin.h"

#include <lv2/options/options.h>
#include <lv2/worker/worker.h>

// A running LV2 plug-in with a buffer for each of its ports.
class LV2Instance
{
public:
    LV2Instance(LV2World &world, const LilvPlugin *plugin, uint32_t sampleRate, const LV2State &state);
    LV2Instance(const LV2Instance &) = delete;
    LV2Instance &operator=(const LV2Instance &) = delete;

    std::vector<float *> Inputs, Outputs;   // Plugin::BlockFrames each
    void Run();
    double Latency() const { return latency_ ? double{*latency_} : 0; }

private:
    struct Port {
        LV2PortKind Kind;
        std::vector<float> Buffer;
    };

    void ConnectPorts(const LilvPlugin *plugin, const LV2State &state);
    void RunScheduledWork();

    LV2World &world_;
    // The plug-in keeps pointers to all of these.
    int32_t blockLength_ = Plugin::BlockFrames;
    float sampleRate_;
    std::vector<LV2_Options_Option> options_;
    LV2_Worker_Schedule schedule_;
    std::vector<LV2_Feature> features_;
    std::vector<const LV2_Feature *> featureList_;
    std::vector<Port> ports_;
    const float *latency_ = nullptr;   // value of the port that reports it
    std::vector<XMem> requests_, responses_;
    LilvPointer<LilvInstance> instance_;
};
