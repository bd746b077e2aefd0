#pragma once

#include "core/text/text.h"

// The extension of encoders that name their output files themselves, or write none.
inline constexpr wchar_t NoFileExtension[] = L".IGNORE";

inline bool IsNoFileExtension(const XStr &extension)
{
    return extension.EndsWith(NoFileExtension, true);
}

// Returns whether a conversion writes a file to this destination, which can be empty or have NoFileExtension.
inline bool WritesFile(const XStr &destination)
{
    return !destination.IsEmpty() && !IsNoFileExtension(destination);
}
