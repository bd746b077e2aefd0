#pragma once

#include "effects/bases/file_action.h"

// "Verify Output Integrity": does nothing in a worker. Instead, the batch decodes all of its outputs in a
// further pass.
class clDSP_VerifyOutputIntegrity : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        if (name != Property::VerifyingPass)
            return FileAction::Get(name, value);
        value.Text2 = L"Test Conversion";
        return true;
    }
};
