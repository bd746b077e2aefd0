#pragma once

#include "core/text/text.h"

// The characters that the user does not want in the names of files, each followed by what takes its place
// ("*": nothing).
XStr FileNameReplacement();
