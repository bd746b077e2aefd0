#pragma once

#include "engine/queries/media_file_info.h"

// The texts that lists show about a file, by the names of their columns.
class QXFileInfoColumns
{
public:
    explicit QXFileInfoColumns(const QXMediaFileInfo &info);

    XStr getValue(const XStr &column) const;
    // The number by which the column is sorted; nothing if it is sorted by its text.
    std::optional<int64_t> getSortKey(const XStr &column) const;
    int64_t lengthMS() const { return lengthMs_; }

private:
    // Names in lower case, each followed by its value, as zero-terminated UTF-8. This saves memory, since
    // lists can contain a whole music collection.
    std::string values_;
    int64_t lengthMs_;
    int64_t channels_;
    int64_t bitRate_;
};
