#pragma once

#include "engine/batch.h"
#include "engine/module.h"
#include "tags/tag.h"

#include <map>

// What the modules share that work on a whole batch.

// The batch as Property::BatchEndConversion tells of it.
struct FinishedBatch {
    explicit FinishedBatch(const STModuleValue &value);

    uint32_t Id;
    XListElementValue Options;   // of the effect
    std::vector<STPassDSPListFiles> Files;
    ReplaceableFiles Replaceable;
};

// A file in the folder of the batch that stands for a text of any kind.
XStr BatchFileFor(uint32_t batchId, std::wstring_view prefix, const XStr &key);

// Tags that the workers of a batch note about their files, to be read when the batch has ended.
class BatchRecords
{
public:
    BatchRecords(uint32_t batchId, std::wstring_view name) : path_(GetBatchFolder(batchId) + name) {}

    [[nodiscard]] bool Append(const XStr &file, NTag tags) const;
    void Load();   // as far as they can be read
    // The last one that was noted for the file; null when there is none.
    const NTag *Find(const XStr &file) const;
    const NTag *FindOutput(const STPassDSPListFiles &file) const;
    const std::map<XStr, NTag> &All() const { return records_; }   // by their files

private:
    XStr path_;
    std::map<XStr, NTag> records_;
};
