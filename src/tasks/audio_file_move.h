#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "core/text/options.h"

// Moves an audio file together with the files that belong to it. The options are those of "[Arrange Audio]".
// errno is EEXIST if another file has the name. Pictures whose new name is taken stay, and other
// failures to move one are reported.
[[nodiscard]] bool MoveAudioFile(const XStr &source, const XStr &target, const XListElementValue &options,
                                 const ReplaceableFiles &replaceable, const STNStdReport &report);
