#pragma once

#include "core/text/options.h"
#include "engine/module.h"

#include <algorithm>

// The base class of all effects. By default an effect is live and changes nothing; a derived class overrides
// the stages that it needs.
class clDSP : public DSPModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &, const XStr &) override { return true; }
    bool PassAudioBlock(STQxAudioBlock &) override { return true; }
    bool EndConversion(STQxEncoderFluid &) override { return true; }
    bool AfterConversion(STQxEncoderFluid &) override { return true; }
    bool PassNonLive(const XStr &, STQxAudioInfo &, const XStr &, const XStr &) override { return true; }

protected:
    virtual void PlanOutputs(const XListElementValue &, STPlannedOutputs &) const {}
    // Returns false for effects that need the whole audio at once.
    virtual bool IsLive(const XListElementValue &) const { return true; }

    bool Fail(std::wstring_view message, const char *function = nullptr) const;
    // For errors at the end of a batch that concern only this source or output.
    bool FailFor(const XStr &file, std::wstring_view message) const;
    // Sets the format for the following modules. The length stays.
    void SetOutputFormat(STQxEncoderFluid &conversion, const XWaveFormat &format);

    // How many channels the encoder will write of audio with this number, if the worker has announced it.
    uint16_t EncodedChannels(uint16_t channels) const
    {
        return std::clamp(channels, minChannels_, maxChannels_);
    }

    STNStdReport report_;
    STQxAudioInfo info_;   // for the following modules, after SetOutputFormat

private:
    uint16_t minChannels_ = 0;
    uint16_t maxChannels_ = UINT16_MAX;
};
