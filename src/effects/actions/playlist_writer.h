#pragma once

#include "engine/bases/effect.h"

struct FinishedBatch;

// "Playlist Writer": lists the outputs of a batch, in its order, when it has ended. Until then each worker
// notes the tags of its file.
class clDSP_PlaylistWriter : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool AfterConversion(STQxEncoderFluid &fluid) override;

protected:
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const override;

private:
    bool WritePlaylist(const FinishedBatch &batch) const;

    uint32_t batchId_ = 0;
};
