#pragma once

#include "engine/bases/effect.h"

// "Play Sound After Conversion": plays the file "play" when a batch has ended, or "error" when a file of it
// has failed.
class clDSP_PlaySoundAfterConversion : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
};
