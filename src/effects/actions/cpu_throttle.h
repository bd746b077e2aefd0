#pragma once

#include "core/threads/waits.h"
#include "effects/bases/block_effect.h"

// "CPU Throttle": limits the speed of the conversion to a multiple of real time, which "speed" selects.
class clDSP_CPUThrottle : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    int timesRealTime_ = 1;
    KL::stopwatch sinceFirstBlock_;
};
