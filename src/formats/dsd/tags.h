#pragma once

#include "tags/id3/id3v2.h"

#include <functional>

// Changes the ID3v2 tag of a DSF file, and its offset and the file size in the header. Throws
// std::runtime_error when the file is damaged, has another format, or can't be written; it is then unchanged.
void EditDSFTag(XFile &file, const ID3v2OptionOverrides &overrides,
                const std::function<bool(BaseTag &)> &change);
