#pragma once

#include "core/text/text.h"

// Shift-JIS with Microsoft's additions, which old Japanese files and CD-Text use. Decoding stops at an
// invalid character.
XStr FromShiftJIS(std::string_view bytes);

// Whether a text is certainly Shift-JIS: all characters beyond ASCII are valid pairs of bytes, and some are
// kana. As Windows-1252, these would be "‚" or "ƒ" before another symbol. Names often have only other
// characters; minKana can be 0 for them if a text beside them is certainly Shift-JIS.
bool IsShiftJIS(std::string_view bytes, int minKana = 2);
