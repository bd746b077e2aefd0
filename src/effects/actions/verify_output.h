#pragma once

#include "engine/bases/effect.h"

// "Verify Output Integrity": does nothing in a worker. Instead, the batch decodes all of its outputs in a
// further pass.
class clDSP_VerifyOutputIntegrity : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        if (name != Property::VerifyingPass)
            return clDSP::Get(name, value);
        value.Text2 = L"Test Conversion";
        return true;
    }
};
