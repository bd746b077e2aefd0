/*
 * Declares a task that holds one child converter per channel from Begin to End, while files_
 * supplies their output paths and Encode reuses one sample buffer for all channels.
 */
#pragma once

#include "engine/child_converter.h"
#include "tasks/chosen_encoder.h"
#include "tasks/split_files.h"

// "[Channel Split]": writes each channel to a separate file.
class clEncoder_ChannelSplit : public ChosenEncoderTask
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;

private:
    // Index i is channel i of the source.
    std::vector<std::unique_ptr<clChildConverterQueued>> channels_;
    SplitFiles files_;
    XMem samples_;   // of one channel
};
