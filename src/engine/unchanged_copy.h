#pragma once

#include "core/files/placement.h"
#include "core/text/string_list.h"

// Copies sources that "Conditional Encoding" leaves unchanged.

// Returns the paths next to the destination that a copy also changes: that of the correction file of a hybrid
// WavPack file, which is lossy without it.
XStrList ListCopiedCompanions(const XStr &source, const XStr &destination);
// Copies all files or none. Returns false with errno on failure.
[[nodiscard]] bool CopyUnchanged(const XStr &source, const XStr &destination,
                                 const ReplaceableFiles &replaceable);
