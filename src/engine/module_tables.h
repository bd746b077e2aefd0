#pragma once

#include "engine/module.h"

#include <span>

// All that a program can read, write and do. Each application defines it, in its modules.cpp.
struct ModuleTables {
    std::span<const STDecoderModule> Decoders;
    std::span<const STEncoderModule> Encoders;
    std::span<const STEncoderModule> PseudoEncoders;   // analyse, split or re-tag in an encoder's place
    std::span<const STDSPModule> Effects;
};
const ModuleTables &BuiltInModules();
