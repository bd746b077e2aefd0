#pragma once

#include "engine/module.h"
#include "engine/no_file.h"
#include "tags/tag.h"

// Returns false for the placeholders that are used if a conversion writes no file.
inline bool IsRealOutput(const XStr &path)
{
    return path.Length() >= 4 && !path.Equals(L"[memory]", true) && WritesFile(path);
}

// Returns the final path of the output. A ripper has the worker write to a temporary file, and moves it
// later.
inline XStr GetFinalOutputPath(const STQxEncoderFluid &conversion)
{
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    const XStr name = properties.GetValue(L"_outputname");
    return IsRealOutput(name) ? name : conversion.FinalDestination;
}
