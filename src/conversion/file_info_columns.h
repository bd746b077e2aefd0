#pragma once

#include "engine/queries/media_file_info.h"

// What lists of files show about one of them, by the names of the columns.
class QXFileInfoColumns
{
public:
    explicit QXFileInfoColumns(const QXMediaFileInfo &info);

    XStr getValue(const XStr &column) const;
    // By which the column is sorted; nothing where that is the text.
    std::optional<int64_t> getSortKey(const XStr &column) const;
    int64_t lengthMS() const { return lengthMs_; }

private:
    // Names in lower case and values in turn, in UTF-8, each ended by a zero: lists hold a whole collection.
    std::string values_;
    int64_t lengthMs_;
    int64_t channels_;
    int64_t bitRate_;
};
