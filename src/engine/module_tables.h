#pragma once

#include "engine/module.h"

#include <vector>

struct PlugIn {
    XStr Path;   // the name that a chain keeps; it starts with its host's prefix
    XStr Name;   // with its kind: "Reverb [LV2]"
    XStr ShorterName;
};

// One kind of effects that the user has installed. The adapter is told which one it hosts by
// Property::PlugIn.
struct PlugInHost {
    const char *Kind;
    std::wstring_view Prefix;
    STDSPModule Adapter;
    std::vector<PlugIn> (*List)();   // looks through the disk
    XStr (*SelfTest)();              // returns what is wrong
};

// All that a program can read, write and do. Each application defines it, in its modules.cpp.
struct ModuleTables {
    std::vector<STDecoderModule> Decoders;
    std::vector<STEncoderModule> Encoders;
    std::vector<STEncoderModule> PseudoEncoders;   // analyse, split or re-tag in an encoder's place
    std::vector<STDSPModule> Effects;
    std::vector<PlugInHost> PlugInHosts = {};
};
const ModuleTables &BuiltInModules();
