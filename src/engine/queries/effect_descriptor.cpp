/*
 * Lists the effects that chains can contain and answers questions about them by their path. There
 * are two lists, one of DSPs and one of plug-ins, each built on its first use and unchanged
 * afterwards. That is why findDSP can return a pointer into them that callers may keep.
 */
#include "engine/queries/effect_descriptor.h"

#include "core/text/letter_case.h"
#include "engine/module_lookup.h"

#include <algorithm>
#include <atomic>

// Atomic, since one thread can ask for it while another is still building the list.
static std::atomic<bool> plugInsListed = false;

bool QXDSPDesc::allowedInRipper() const
{
    const XStrList needFiles = {L"Conditional Encoding", L"Delete Source File", L"Preserve Source Attributes",
                                L"Folder.jpg Preserve"};
    return !needFiles.Find(path);
}

bool QXDSPDesc::needsTrackFiles(const XStr &path)
{
    return XStrList{L"Folder.jpg Preserve", L"Playlist Writer", L"ReplayGain", L"Verify Output Integrity"}
        .Find(path);
}

const std::vector<QXDSPDesc> &QXDSPDesc::listDSPs()
{
    static const std::vector<QXDSPDesc> effects = [] {
        std::vector<QXDSPDesc> list;
        for (const XStr &name : ListDSPNames())
            list.push_back({name, name, {}});
        return list;
    }();
    return effects;
}

const std::vector<QXDSPDesc> &QXDSPDesc::listPlugIns()
{
    static const std::vector<QXDSPDesc> effects = [] {
        std::vector<QXDSPDesc> list;
        for (const PlugInHost &host : BuiltInModules().PlugInHosts)
            for (const PlugIn &plugIn : host.List())
                list.push_back({plugIn.Path, plugIn.Name, plugIn.ShorterName});
        // A stable sort keeps plug-ins whose names differ only in case in the order of their
        // hosts.
        std::ranges::stable_sort(list, {}, [](const QXDSPDesc &effect) { return FoldCase(effect.name); });
        return list;
    }();
    // Set after the list is complete. If it were set earlier, a caller that relies on it could
    // still be blocked in listPlugIns.
    plugInsListed = true;
    return effects;
}

bool QXDSPDesc::arePlugInsListed()
{
    return plugInsListed;
}

const QXDSPDesc *QXDSPDesc::findDSP(std::wstring_view path)
{
    // Paths of plug-ins start with a brace. Looking one up builds the plug-in list if that hasn't
    // happened yet.
    const std::vector<QXDSPDesc> &effects = path.starts_with(L'{') ? listPlugIns() : listDSPs();
    const auto found =
        std::ranges::find_if(effects, [&](const QXDSPDesc &effect) { return effect.path == path; });
    return found == effects.end() ? nullptr : &*found;
}

bool QXDSPDesc::canAddDSP(const QXDSPDesc &effect, const DSPChain &chain)
{
    const XStrList onlyOnce = {L"Preserve Source Attributes", L"Delete Source File", L"Multi-CPU Force",
                               L"Play Sound After Conversion"};
    // An effect that isn't in onlyOnce may be added again, whatever the chain contains.
    return !onlyOnce.Find(effect.path) || std::ranges::none_of(chain, [&](const ChainEffect &present) {
        return present.Path == effect.path;
    });
}

XStr DSPSummary(const ChainEffect &effect)
{
    return XListElementValue(effect.Options).Value(L"vellumsong_dsp_summary");
}
