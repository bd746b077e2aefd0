#pragma once

#include "core/text/string_list.h"

#include <optional>
#include <vector>

constexpr std::wstring_view VSTPrefix = L"{VST}:";

// An installed plug-in. It is only loaded by the helper program. Functions that use this program wait until
// it ends.
struct QXVSTEffect {
    XStr name;
    XStr file;           // a library, or a bundle
    uint32_t revision;   // 2 or 3

    XStr chainPath() const { return XStr(VSTPrefix) + file; }
    XStr shownName() const { return XStr::Printf(L"%s [VST v%u]", name, revision); }
    // Returns the command line of the helper: its name, the command, and the options that identify the
    // plug-in.
    XStrList helperArguments(const XStrList &command) const;
    bool testIfLoads() const;
};

namespace QXVSTTools
{

// Sorted by file. Of plug-ins with the same name and revision, only one is listed: that
// in the home folder, or else that in /usr/local.
std::vector<QXVSTEffect> listVST();
std::optional<QXVSTEffect> find(std::wstring_view chainPath);

}   // namespace QXVSTTools
