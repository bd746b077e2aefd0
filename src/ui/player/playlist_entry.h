#pragma once

#include "core/text/text.h"

#include <QImage>

#include <optional>

// What the player shows of one file.
struct FWPlaylistEntry {
    XStr URL;   // a path, or the address of a stream
    QImage image = {};
    QString info = {};   // shown before the duration
    QString artist = {}, album = {}, title = {};
    double duration = 0;   // seconds

    // Reads the file. Nothing when its decoder can't open it; a file without a decoder has an entry.
    static std::optional<FWPlaylistEntry> entryWithURL(const XStr &url);
    QString infoDuration() const;
};
