#pragma once

#include "core/text/text.h"

// Converts a name to ASCII and keeps it readable as far as possible: "Größe" becomes "Grobe".
XStr FoldToAnsiFileName(std::wstring_view name);
