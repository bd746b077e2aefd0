#pragma once

#include "effects/bases/file_action.h"

struct FinishedBatch;

// "Playlist Writer": writes a playlist of all outputs at the end of a batch, in their order, with the
// existing outputs of skipped files. Each worker stores the tags of its file for this.
class clDSP_PlaylistWriter : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

protected:
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const override;

private:
    bool WritePlaylist(const FinishedBatch &batch, int64_t &written) const;

    uint32_t batchId_ = 0;
};
