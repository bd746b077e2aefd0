#pragma once

#include "core/text/text.h"

// The name in plain ASCII, readable as far as that goes: "Größe" becomes "Grobe".
XStr FoldToAnsiFileName(std::wstring_view name);
