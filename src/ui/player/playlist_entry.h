#pragma once

#include "core/text/text.h"

#include <QImage>

#include <optional>

// The information that the player shows about a file.
struct FWPlaylistEntry {
    XStr URL;   // a path, or the URL of a stream
    QImage image = {};
    QString info = {};   // shown before the duration
    QString artist = {}, album = {}, title = {};
    double duration = 0;   // seconds

    // Reads the file. Returns nothing if its decoder can't open it; a file without a decoder still gets an
    // entry.
    static std::optional<FWPlaylistEntry> entryWithURL(const XStr &url);
    QString infoDuration() const;
};
