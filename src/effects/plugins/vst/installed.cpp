/*
 * Finds the installed VST plug-ins by file name alone and builds the helper's command lines for
 * them. No list is kept: listVST and find search the folders again on each call.
 */
#include "effects/plugins/vst/installed.h"

#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/process/helper_program.h"

#include <algorithm>
#include <map>

namespace
{

struct PlugInFolder {
    const wchar_t *Path;
    uint32_t Revision;
};
// Later ones take precedence.
constexpr PlugInFolder Folders[] = {
    {L"/usr/lib/vst", 2}, {L"/usr/lib/lxvst", 2}, {L"/usr/local/lib/vst", 2},
    {L"~/.vst", 2},       {L"/usr/lib/vst3", 3},  {L"/usr/local/lib/vst3", 3},
    {L"~/.vst3", 3},
};

void CollectPlugIns(const XStr &folder, uint32_t revision, bool isRecursive,
                    std::map<XStr, QXVSTEffect> &found)
{
    for (XFindFile entry(L"*.*", folder); entry.FindNext();) {
        // The name is tested before the directory check, so a .vst3 bundle that is a directory
        // counts as a plug-in and is not searched.
        if (entry.EndsWith(revision == 2 ? L".so" : L".vst3")) {
            const QXVSTEffect effect = {GetFileTitle(entry), entry, revision};
            // The key contains the revision, so versions 2 and 3 of a plug-in both stay, while a
            // later file with the same key replaces the earlier one.
            found[effect.shownName()] = effect;
        } else if (isRecursive && entry.IsDirectory()) {
            // Passing false limits the search to one level: /usr/lib/vst/a/b.so is found,
            // /usr/lib/vst/a/b/c.so is not.
            CollectPlugIns(entry, revision, false, found);
        }
    }
}

}   // namespace

XStrList QXVSTEffect::helperArguments(const XStrList &command) const
{
    XStrList arguments = {L"VSTHost-x86"};
    arguments.Append(command);
    arguments.Append({L"--vst", file.c_str(), L"--vst-version", revision == 2 ? L"2" : L"3"});
    return arguments;
}

bool QXVSTEffect::testIfLoads() const
{
    HelperProgram helper;
    return helper.Start(helperArguments({L"test"})) && helper.Finish();
}

std::vector<QXVSTEffect> QXVSTTools::listVST()
{
    std::map<XStr, QXVSTEffect> found;
    for (const auto &[path, revision] : Folders) {
        XStr folder = path;
        ExpandTildePath(folder);
        CollectPlugIns(folder, revision, true, found);
    }
    std::vector<QXVSTEffect> effects;
    for (const auto &[name, effect] : found)
        effects.push_back(effect);
    // The map is ordered by shown name, so the files need sorting.
    std::ranges::sort(effects, {}, &QXVSTEffect::file);
    return effects;
}

std::optional<QXVSTEffect> QXVSTTools::find(std::wstring_view chainPath)
{
    // A plug-in that lost to a namesake in a later folder is not found by its path either.
    for (const QXVSTEffect &effect : listVST())
        if (effect.chainPath() == chainPath)
            return effect;
    return std::nullopt;
}
