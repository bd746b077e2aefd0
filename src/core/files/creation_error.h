#pragma once

#include "core/text/text.h"

// Why a file or folder could not be made, from errno. Some volumes refuse characters in names with an errno
// that says something else; then the text names the character.
XStr GetCreationErrorText(const XStr &path);
