#pragma once

#include "engine/effect_chain.h"

// An effect that a user can add to a chain. The list is made once; its entries last as long as the program.
struct QXDSPDesc {
    XStr path;   // as stored in effect chains
    XStr name;
    XStr shorterName;   // of plug-ins: without their kind

    bool hidden() const { return path.StartsWith(L"_"); }
    bool isAudioCD() const { return path.StartsWith(L"Audio CD ") || path.StartsWith(L"CD "); }
    bool allowedInRipper() const;
    bool allowedOutsideRipper() const { return path != L"Audio CD - Remove Gaps"; }

    static const std::vector<QXDSPDesc> &listDSPs();   // sorted by code point
    // The first call searches the disk for plug-ins, so windows make it in the background.
    static const std::vector<QXDSPDesc> &listPlugIns();
    static bool arePlugInsListed();   // if so, no function here waits for the disk
    static const QXDSPDesc *findDSP(std::wstring_view path);
    // These have no effect on a CUE image, which is made after the tracks.
    static bool needsTrackFiles(const XStr &path);
    // Some effects can be in a chain only once.
    static bool canAddDSP(const QXDSPDesc &effect, const DSPChain &chain);
};

// The description of an effect's options that its settings page has stored with them.
XStr DSPSummary(const ChainEffect &effect);
