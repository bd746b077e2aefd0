/*
 * Merges the engine's standard fields with fixed names, then removes duplicates and sorts.
 */
#include "ui/models/tag_names.h"

#include "core/settings/global_options.h"
#include "ui/models/text.h"

#include <algorithm>

QStringList ZKTTagNameList()
{
    QStringList names = toQ(QXGlobalOptions::standardMetaFields());
    names.append({"replaygain_album_gain", "replaygain_album_peak", "replaygain_track_gain",
                  "replaygain_track_peak", "Encoder", "Encoder Settings", "Source", "Last Played",
                  "Playcount", "Length", "Compilation"});
    names.removeDuplicates();
    std::ranges::sort(names, [](const QString &a, const QString &b) { return compareNaturally(a, b) < 0; });
    // Added after sorting, since "[" (0x5B) compares lower than case-folded letters (from 0x61)
    // and would put it ahead of them.
    return names << "[Album Artwork]";
}
