#pragma once

#include "apps/converter/state/batch/options.h"
#include "engine/queries/media_format_filter.h"

// The content of a folder that the batch converter shows: full paths in natural order ("Track 2" before
// "Track 10").
struct FolderListing {
    int error = 0;   // errno; if it is set, the lists are empty
    XStrList folders;
    XStrList audioFiles;
    size_t playlists = 0;
    XStrList hiddenFiles = {};   // audio files that are not shown, since their names begin with a dot
};

// Lists folders, on any thread. Links are followed unless they lead to a folder above, so that no search is
// endless.
class FolderReader
{
public:
    explicit FolderReader(const BatchConverterOptions &options = {});

    FolderListing list(const XStr &folder) const;
    bool hasSubfolders(const XStr &folder) const;
    bool showsFolder(std::wstring_view name) const;
    const QXMediaFormatFilter &formats() const { return formats_; }

private:
    template <class Visit>
    int forEachEntry(const XStr &folder, Visit visit) const;

    QXMediaFormatFilter formats_;
    bool showHidden_;
    bool showPackages_;
};
