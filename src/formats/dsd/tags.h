#pragma once

#include "tags/id3/id3v2.h"

#include <functional>

// Changes the ID3v2 tag of a DSF file and what the header says of it. False, and the file as it was, when the
// change fails. Throws std::runtime_error for a file that is not whole or can't have a tag.
void EditDSFTag(XFile &file, const ID3v2OptionOverrides &overrides,
                const std::function<bool(BaseTag &)> &change);
