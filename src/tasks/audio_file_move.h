#pragma once

#include "core/files/placement.h"
#include "core/text/options.h"

// Moves an audio file together with all that belongs to it. The options are those of "[Arrange Audio]". errno
// is EEXIST when another file has the name.
[[nodiscard]] bool MoveAudioFile(const XStr &source, const XStr &target, const XListElementValue &options,
                                 const ReplaceableFiles &replaceable);
