// The modules that ship, and a simple effect of each kind.

#include "apps/shared/modules.h"
#include "core/files/file.h"
#include "engine/bases/effect.h"

#include <algorithm>

namespace
{

// Needs the whole audio at once.
class Reverse : public clDSP
{
    bool IsLive(const XListElementValue &) const override { return false; }
    bool PassNonLive(const XStr &path, STQxAudioInfo &info, const XStr &, const XStr &) override
    {
        const size_t frameBytes = info.WFXEx.nBlockAlign;
        XMem samples, reversed;
        if (!XFile::LoadFile(path, samples) || samples.size() % frameBytes != 0)
            return Fail(L"No whole frames");
        for (auto frame = samples.end(); frame != samples.begin();) {
            frame -= static_cast<std::ptrdiff_t>(frameBytes);
            reversed.insert(reversed.end(), frame, frame + static_cast<std::ptrdiff_t>(frameBytes));
        }
        return XFile::WriteFileAtomic(path, reversed.data(), reversed.size());
    }
};

// Silences the first second.
class Mute : public clDSP
{
    bool BeginConversion(STQxEncoderFluid &fluid, const XStr &) override
    {
        left_ = fluid.Info->WFXEx.nAvgBytesPerSec;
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

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Effects.insert(modules.Effects.begin(), {Effect<Reverse>(L"Reverse"), Effect<Mute>(L"Mute")});
        return modules;
    }();
    return tables;
}
