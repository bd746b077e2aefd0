#pragma once

#include "engine/effect_chain.h"

#include <optional>

// Files named ".dspeffect" hold a chain string in UTF-16, little-endian, without a byte-order mark.
bool isChainFileName(const XStr &path);
// Nothing, with errno, when the file can't be read; an empty chain when it is of another kind.
std::optional<DSPChain> readChainFile(const XStr &path);
[[nodiscard]] bool writeChainFile(const XStr &path, const DSPChain &chain);

// The programs and commands that these effects would run, for the user to see.
XStrList commandsIn(const DSPChain &chain);
