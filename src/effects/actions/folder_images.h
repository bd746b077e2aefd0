#pragma once

#include "core/files/placement.h"
#include "effects/bases/file_action.h"

#include <map>

struct FinishedBatch;
struct STMovedFiles;

// "Folder.jpg Preserve": copies or moves the pictures of the source's folder, and the files that "ext" lists,
// to the folder of the output. A batch copies new ones with the first song of their folder. It replaces and
// moves files only at its end, because others may need them until then.
class clDSP_FolderJpgPreserve : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

protected:
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const override;

private:
    void Preserve(const XListElementValue &options, const XStr &source, const XStr &output,
                  const ReplaceableFiles &replaceable);
    void CopyNewImages(const XStr &source, const XStr &output) const;
    void UpdateImages(const XListElementValue &options, const XStr &source, const XStr &output,
                      const ReplaceableFiles &replaceable);
    void NoteCopy(const XStr &image);
    void ReportFailure(const XStr &image, const XStr &path) const;

    // While outputs are planned, by the folders of source and output: the copies to write, with their
    // originals. All songs of an album have the same.
    mutable std::map<std::pair<XStr, XStr>, std::map<XStr, XStr>> planned_;
    uint32_t batchId_ = 0;
    int64_t written_ = 0;   // flags of BatchOutput
    XListElementValue options_;
    STMovedFiles *moved_ = nullptr;   // null: files are moved at once
    FileStates kept_;                 // the pictures of other albums in the folder of the output
};
