#pragma once

#include "engine/module.h"

#include <vector>

// All that a program can read, write and do. Each application defines it, in its modules.cpp.
struct ModuleTables {
    std::vector<STDecoderModule> Decoders;
    std::vector<STEncoderModule> Encoders;
    std::vector<STEncoderModule> PseudoEncoders;   // analyse, split or re-tag in an encoder's place
    std::vector<STDSPModule> Effects;
};
const ModuleTables &BuiltInModules();
