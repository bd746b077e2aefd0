#pragma once

#include "apps/converter/state/batch/options.h"
#include "engine/queries/media_format_filter.h"

// What the batch converter sees of a folder: whole paths, in the order of a file manager.
struct FolderListing {
    int error = 0;   // errno; then both lists are empty
    XStrList folders;
    XStrList audioFiles;
};

// Lists folders on any thread. Links are followed, except those that lead back to a folder above them, so
// every walk ends.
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
