#pragma once

#include "core/files/placement.h"
#include "effects/bases/file_action.h"

struct FinishedBatch;

// "Folder.jpg Preserve": copies or moves the pictures of the source's folder, and the files that "ext" lists,
// to the folder of the output. A batch does this at its end, because other files may need them until then.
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
                  const ReplaceableFiles &replaceable) const;
    void UpdateImages(const XListElementValue &options, const XStr &source, const XStr &output,
                      const ReplaceableFiles &replaceable) const;
    void ReportFailure(const XStr &image, const XStr &path) const;

    uint32_t batchId_ = 0;
    XListElementValue options_;
    FileStates kept_;   // the pictures of other albums in the folder of the output
};
