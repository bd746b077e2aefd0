#pragma once

#include "core/text/options.h"

#include <vector>

// One effect of a chain. The path is the name of the effect, or that of a plug-in after a prefix: "{VST}:"
// for VST, and "{AU}:" for LV2, which stored chains contain for historical reasons.
struct ChainEffect {
    XStr Path;
    XStr Options;

    bool operator==(const ChainEffect &) const = default;
};
using DSPChain = std::vector<ChainEffect>;

// A chain is written as numbered options: -dspeffect1="Fade=-fadein={qt}1{qt}" -dspeffect2=…
DSPChain ParseDSPChain(std::wstring_view text);
DSPChain ParseDSPChainFromOptions(const XListElementValue &options);
XStr WriteDSPChain(const DSPChain &chain);
// The first chain followed by the second, as one string.
XStr CombineDSPStrings(const XStr &first, const XStr &second);
