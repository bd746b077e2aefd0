#pragma once

#include "engine/effect_chain.h"

// An effect that a user can add to a chain. The list is made once; its entries last as long as the program.
struct QXDSPDesc {
    XStr path;   // the name that the chain keeps
    XStr name;
    XStr shorterName;   // of plug-ins: without their kind

    bool hidden() const { return path.StartsWith(L"_"); }
    bool isAudioCD() const { return path.StartsWith(L"Audio CD ") || path.StartsWith(L"CD "); }
    bool allowedInRipper() const;
    bool allowedOutsideRipper() const { return path != L"Audio CD - Remove Gaps"; }

    static const std::vector<QXDSPDesc> &listDSPs();   // sorted by their code points
    // The first call looks through the disk: a window makes it in the background.
    static const std::vector<QXDSPDesc> &listPlugIns();
    static bool arePlugInsListed();   // from then on nothing here waits for the disk
    static const QXDSPDesc *findDSP(std::wstring_view path);
    // Some effects make sense only once.
    static bool canAddDSP(const QXDSPDesc &effect, const DSPChain &chain);
};

// The line by which a settings page describes the options that it has put into the effect.
XStr DSPSummary(const ChainEffect &effect);
