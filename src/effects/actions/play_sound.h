#pragma once

#include "effects/bases/file_action.h"

// "Play Sound After Conversion": plays the file "play" at the end of a batch, or "error" if one of its files
// has failed.
class clDSP_PlaySoundAfterConversion : public FileAction
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
};
