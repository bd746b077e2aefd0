#pragma once

#include "engine/bases/effect.h"

// The base class of effects that act on files, programs or the speed of a conversion, and change neither the
// audio nor the tags.
class FileAction : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsContents || clDSP::Get(name, value);
    }
};
