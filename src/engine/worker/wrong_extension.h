#pragma once

#include "core/text/text.h"

// For a file that this decoder refuses: a sentence about what it is instead, and what the user can do, with a
// blank in front. Empty if that isn't certain.
XStr ExplainWrongExtension(const XStr &path, const XStr &decoder);
