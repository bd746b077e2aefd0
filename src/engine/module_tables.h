#pragma once

#include "engine/module.h"

#include <vector>

struct PlugIn {
    XStr Path;   // as stored in effect chains; starts with the prefix of its host
    XStr Name;   // with its kind, as "Reverb [LV2]"
    XStr ShorterName;
};

// One kind of plug-ins, such as LV2. The adapter is the module that runs them, and Property::PlugIn
// selects the plug-in.
struct PlugInHost {
    const char *Kind;
    std::wstring_view Prefix;
    STDSPModule Adapter;
    std::vector<PlugIn> (*List)();   // searches the disk
    XStr (*SelfTest)();              // returns a description of the failure, or nothing
};

// All modules of an application. Each application defines them in its modules.cpp.
struct ModuleTables {
    std::vector<STDecoderModule> Decoders;
    std::vector<STEncoderModule> Encoders;
    std::vector<STEncoderModule> Tasks;   // analyse, split or re-tag files instead of encoding
    std::vector<STDSPModule> Effects;
    std::vector<PlugInHost> PlugInHosts = {};
};
const ModuleTables &BuiltInModules();
