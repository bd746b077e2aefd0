#pragma once

#include "engine/effect_chain.h"

#include <optional>

// Files named ".dspeffect" hold a chain string in UTF-16, little-endian, without a byte-order mark.
bool isChainFileName(const XStr &path);
// Returns nothing and sets errno if the file can't be read, and an empty chain if it is not a chain file.
std::optional<DSPChain> readChainFile(const XStr &path);
[[nodiscard]] bool writeChainFile(const XStr &path, const DSPChain &chain);
