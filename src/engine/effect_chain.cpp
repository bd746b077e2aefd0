#include "engine/effect_chain.h"

#include <algorithm>

// Splits "path=options". The path of a plug-in may contain "=", but only before its last ".". Its options are
// base64 text, which contains no ".", so the first "=" after the last "." ends the path.
static ChainEffect ParseEffect(const XStr &value)
{
    const int64_t start = value.StartsWith(L"{") ? std::max<int64_t>(value.ReverseFindChar(L'.'), 1) : 1;
    const int64_t equals = value.FindChar(L'=', start);
    return equals ? ChainEffect{value.Left(equals - 1), value.Mid(equals + 1)} : ChainEffect{value, {}};
}

DSPChain ParseDSPChain(std::wstring_view text)
{
    return ParseDSPChainFromOptions(XListElementValue(text));
}

DSPChain ParseDSPChainFromOptions(const XListElementValue &options)
{
    DSPChain chain;
    XStr value;
    for (int number = 1; options.GetValue(XStr::Printf(L"dspeffect%d", number), value); ++number) {
        if (!value.IsEmpty())
            chain.push_back(ParseEffect(ShowQuotes(value)));
    }
    return chain;
}

XStr WriteDSPChain(const DSPChain &chain)
{
    XStr text;
    for (size_t i = 0; i < chain.size(); ++i) {
        const XStr value = HideQuotes(chain[i].Path + L"=" + chain[i].Options);
        text += XStr::Printf(L" -dspeffect%d=\"%s\"", i + 1, EscapeQuoted(value));
    }
    return text;
}

XStr CombineDSPStrings(const XStr &first, const XStr &second)
{
    if (first.IsEmpty() || second.IsEmpty())
        return first.IsEmpty() ? second : first;
    DSPChain chain = ParseDSPChain(first);
    for (ChainEffect &effect : ParseDSPChain(second))
        chain.push_back(std::move(effect));
    return WriteDSPChain(chain);
}
