#pragma once

#include "core/files/paths.h"
#include "engine/module.h"
#include "tags/tag.h"

// False for what stands in the place of a path when a conversion writes no file.
inline bool IsRealOutput(const XStr &path)
{
    return path.Length() >= 4 && !path.Equals(L"[memory]", true) &&
           !GetFileExtension(path).Equals(L".IGNORE", true);
}

// Where the user will find the output. A ripper gives a worker the name of a temporary file, and moves that
// later.
inline XStr GetLastingOutputName(const STQxEncoderFluid &fluid)
{
    NTag properties;
    properties.FromRaw(fluid.PropsData);
    const XStr name = properties.GetValue(L"_outputname");
    return IsRealOutput(name) ? name : fluid.FinalDestination;
}
