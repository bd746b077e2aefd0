#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"

#include <functional>

// Downloads covers from the Cover Art Archive and from iTunes, and returns only files that can be decoded.
// Both functions block, and throw user_abort when the thread is aborted.

// Returns the front cover of a MusicBrainz release, or nothing if it has none. Throws network_error.
XMem FetchFrontCover(const XStr &releaseId);

struct FoundCover {
    XStr Label;    // "Artist - Album"
    XStr Source;   // the service
    XMem Bytes;
};

// Calls onFound on the calling thread for each cover as soon as it is downloaded. Returns error messages.
XStrList SearchCovers(const XStr &artist, const XStr &album, const std::function<void(FoundCover)> &onFound);
