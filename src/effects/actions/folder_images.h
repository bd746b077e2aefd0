#pragma once

#include "engine/bases/effect.h"

// "Folder.jpg Preserve": copies or moves the pictures of the source's folder, and the files that "ext" lists,
// to the folder of the output; each once in a batch.
class clDSP_FolderJpgPreserve : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &fluid, const XStr &options) override;

private:
    void CopyFolderImage(const XStr &source, const XStr &destination, bool move) const;

    uint32_t batchId_ = 0;
};
