#pragma once

#include "engine/module.h"
#include "engine/no_file.h"

// "[Multi Encoder]" can only be chosen and queried. Before a worker starts, the applications replace it with
// one conversion for each of its encoders.
class clEncoder_MultiEncoder : public EncoderModule
{
public:
    void SetReport(const STNStdReport &) {}

    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        if (name == Property::Extension)
            value.Text1 = NoFileExtension;
        return name == Property::Extension || name == Property::DisableSameFolder ||
               name == Property::DisableConvertToFolder;
    }
    bool Set(std::wstring_view, STModuleValue &) override { return false; }
    bool BeginConversion(STQxEncoderFluid &) override { return false; }
    bool EncodeBlock(STQxAudioBlock &) override { return false; }
    bool EndConversion(STQxEncoderFluid &, bool &) override { return false; }
};
