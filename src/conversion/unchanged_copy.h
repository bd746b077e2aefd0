#pragma once

#include "core/files/placement.h"
#include "core/text/string_list.h"

// Copies of sources that "Conditional Encoding" leaves as they are.

// What a copy brings with it: the correction file of a hybrid WavPack file, without which that is lossy.
XStrList ListCopiedCompanions(const XStr &source, const XStr &destination);
// All files or none. False with errno.
[[nodiscard]] bool CopyUnchanged(const XStr &source, const XStr &destination,
                                 const ReplaceableFiles &replaceable);
