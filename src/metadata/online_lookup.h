#pragma once

#include "metadata/lookup.h"

// What the providers answered for one disc.
struct ProviderAnswers {
    STIntelMetas Candidates;
    TrackTags BarCodeMeta;
    TrackTags CodesMeta;   // of "CD-ISRC"
    XStrList Failures;
};

// Asks the online ones among the providers side by side, and fetches the cover of the release that they find.
// When the thread is aborted it throws user_abort, and `answers` holds what had arrived.
void AskOnlineProviders(const DiscRecord &disc, const XStrList &providers, const XStr &barCode,
                        const MetaLookupStatus &status, ProviderAnswers &answers);
