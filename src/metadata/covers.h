#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"

#include <functional>

// Covers from the Cover Art Archive and from iTunes. Only bytes that decode as a picture are returned. Both
// functions block, and throw user_abort when the thread is aborted.

// Of a MusicBrainz release; empty when it has none. Throws network_error.
XMem FetchFrontCover(const XStr &releaseId);

struct FoundCover {
    XStr Label;    // "Artist - Album"
    XStr Source;   // the service
    XMem Bytes;
};

// Hands over each cover as it arrives, on the calling thread. Answers what failed.
XStrList SearchCovers(const XStr &artist, const XStr &album, const std::function<void(FoundCover)> &onFound);
