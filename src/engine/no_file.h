#pragma once

#include "core/text/text.h"

// The extension of encoders that name their output files themselves, or write none.
constexpr wchar_t NoFileExtension[] = L".IGNORE";

// Whether a destination with this extension stands for no file. Also accepts a whole path.
inline bool StandsForNoFile(const XStr &extension)
{
    return extension.EndsWith(NoFileExtension, true);
}
