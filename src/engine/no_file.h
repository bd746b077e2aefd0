#pragma once

#include "core/text/text.h"

// The extension of encoders that name their output files themselves, or write none.
inline constexpr wchar_t NoFileExtension[] = L".IGNORE";

// Returns whether a path stands for no file. Accepts the whole path or only its extension.
inline bool StandsForNoFile(const XStr &extension)
{
    return extension.EndsWith(NoFileExtension, true);
}
