#pragma once

#include "engine/module_lookup.h"
#include "engine/queries/report_recorder.h"
#include "tags/qx_tag.h"

#include <optional>

// Edits the tags of one file by the decoder of its format, and collects the reasons of failures.
class QXTagUpdate
{
public:
    explicit QXTagUpdate(const XStr &path);

    bool isOpen() const { return decoder_.IsCreated(); }   // false when no decoder reads such files
    bool canWriteTags();
    std::optional<QXTag> readBack();   // nothing when the file can't be read
    bool writeTags(const NTag &tags);
    bool deleteTags(const XStrList &names);
    bool deleteAllTags() { return decoder_.DeleteATag(path_, {}); }
    XStrList getErrors() { return recorder_.GetErrors(); }

private:
    XFileName path_;
    StdReportRecorder recorder_;
    clQxDecoder decoder_;
};
