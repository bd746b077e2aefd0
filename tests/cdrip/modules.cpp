// The ripper's modules, and an effect that kills its worker.

#include "apps/shared/modules.h"
#include "engine/bases/effect.h"

#include <csignal>

namespace
{

class Crash : public clDSP
{
public:
    bool PassAudioBlock(STQxAudioBlock &block) override
    {
        return block.PositionMs < 500 || raise(SIGKILL) == 0;
    }
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Effects.push_back(Effect<Crash>(L"Crash"));
        return modules;
    }();
    return tables;
}
