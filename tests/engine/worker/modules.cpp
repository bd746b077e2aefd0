// The modules of the applications, and simple effects for tests.

#include "apps/shared/modules.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "engine/bases/effect.h"

#include <algorithm>

namespace
{

// Silences the first second.
class Mute : public clDSP
{
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &) override
    {
        left_ = conversion.Info->WFXEx.nAvgBytesPerSec;
        return true;
    }
    bool PassAudioBlock(STQxAudioBlock &block) override
    {
        const uint32_t bytes = std::min(left_, block.Length);
        std::fill_n(block.Data, bytes, 0);
        left_ -= bytes;
        return true;
    }

    uint32_t left_ = 0;
};

// Discards the output.
class Drop : public clDSP
{
    bool EndConversion(STQxEncoderFluid &conversion) override
    {
        conversion.DropsOutput = true;
        return true;
    }
};

// Adds two outputs. The folder of the second does not exist, so it can't be moved into place.
class FurtherOutputs : public clDSP
{
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &) override
    {
        const XStr folder = GetParentFolder(conversion.FinalDestination);
        for (const wchar_t *name : {L"second", L"missing/third"})
            conversion.Companions.push_back({CreateFileBeside(folder + L"new"), folder + name});
        return true;
    }
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Effects.push_back(Effect<Mute>(L"Mute"));
        modules.Effects.push_back(Effect<Drop>(L"Drop"));
        modules.Effects.push_back(Effect<FurtherOutputs>(L"Further Outputs"));
        return modules;
    }();
    return tables;
}
