#pragma once

#include "core/files/paths.h"

// False for what stands in the place of a path when a conversion writes no file.
inline bool IsRealOutput(const XStr &path)
{
    return path.Length() >= 4 && !path.Equals(L"[memory]", true) &&
           !GetFileExtension(path).Equals(L".IGNORE", true);
}
