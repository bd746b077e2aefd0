#pragma once

#include "engine/batch.h"
#include "engine/module.h"
#include "tags/tag.h"

#include <map>

// Shared by modules that process whole batches.

// The argument of Property::BatchEndConversion.
struct FinishedBatch {
    explicit FinishedBatch(const STModuleValue &value);

    uint32_t Id;
    XListElementValue Options;                  // of the effect
    std::vector<STPassDSPListFiles> Files;      // that were converted
    std::vector<STPassDSPListFiles> AllFiles;   // with the existing outputs of skipped sources
    ReplaceableFiles Replaceable;
};

// Returns false after an error line that names the file, if it is missing because its disk was removed during
// the batch. Other missing files were moved or deleted on purpose.
bool IsDiskConnected(const XStr &file, const STNStdReport &report);

// The path of a file in the batch's folder for a key, which may be any text.
XStr BatchFileFor(uint32_t batchId, std::wstring_view prefix, const XStr &key);

// Tags that the workers of a batch store for their files, to be read after the last conversion.
class BatchRecords
{
public:
    BatchRecords(uint32_t batchId, std::wstring_view name) : path_(GetBatchFolder(batchId) + name) {}

    [[nodiscard]] bool Append(const XStr &file, NTag tags) const;
    // Loads the records up to a damaged one. The start of the next record can't be found safely, since a tag
    // can contain any bytes. Returns false after an error line if records may be missing.
    [[nodiscard]] bool Load(const STNStdReport &report);
    // The last record of the file, or null.
    const NTag *Find(const XStr &file) const;
    const NTag *FindOutput(const STPassDSPListFiles &file) const;
    const std::map<XStr, NTag> &All() const { return records_; }   // by file

private:
    bool ReadRecords();

    XStr path_;
    std::map<XStr, NTag> records_;
};
