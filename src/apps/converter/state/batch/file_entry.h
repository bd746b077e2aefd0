#pragma once

#include "conversion/file_info_columns.h"
#include "engine/queries/media_format_filter.h"

#include <QString>

#include <memory>

// An audio file in a list of the batch converter.
struct clFileListEntry {
    XFileName path;
    XStr formatName;
    uint64_t size = 0;
    int64_t modified = 0;   // seconds since 1970; 0: not known
    int64_t created = 0;
    int64_t accessed = 0;
    std::optional<QXFileInfoColumns> columns = {};   // set once the tags have been read

    // The value of a column by its name. Columns that have a number are sorted by it, not by their text.
    QString text(const XStr &column) const;
    std::optional<int64_t> number(const XStr &column) const;
};

using FileEntries = std::vector<std::shared_ptr<clFileListEntry>>;

// Reads size and dates of each file, and leaves out files that no longer exist. Throws user_abort if the
// thread is aborted.
FileEntries makeFileEntries(XStrList paths, const QXMediaFormatFilter &formats);
