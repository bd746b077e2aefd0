#pragma once

#include "core/files/placement.h"
#include "effects/bases/file_action.h"

// "Delete Source File": deletes the source, or moves it to the trash, after its outputs have been written to
// the disk.
class clDSP_DeleteSourceFile : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

private:
    bool ReportKeptSource(STQxEncoderFluid &conversion, const XStr &why) const;

    FileStates source_;   // in its state when the conversion started
    bool recycles_ = false;
    bool removesEmptyFolders_ = false;
    bool isQuiet_ = false;   // the batch reports at its end which sources were kept
};
