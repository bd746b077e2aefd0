#pragma once

#include "core/text/string_list.h"

#include <optional>
#include <vector>

constexpr std::wstring_view VSTPrefix = L"{VST}:";

// An installed plug-in. Only the helper program ever loads it; the functions that ask it wait for its end.
struct QXVSTEffect {
    XStr name;
    XStr file;           // a library, or a bundle
    uint32_t revision;   // 2 or 3

    XStr chainPath() const { return XStr(VSTPrefix) + file; }
    XStr shownName() const { return XStr::Printf(L"%s [VST v%u]", name, revision); }
    // The helper's command line: its name, the command, and what names the plug-in.
    XStrList helperArguments(const XStrList &command) const;
    bool testIfLoads() const;
};

namespace QXVSTTools
{

// Sorted by file. Of two with one name and revision, the user's own counts.
std::vector<QXVSTEffect> listVST();
std::optional<QXVSTEffect> find(std::wstring_view chainPath);

}   // namespace QXVSTTools
