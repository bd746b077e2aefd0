#pragma once

#include "engine/bases/effect.h"
#include "tasks/cue/cue_sheet.h"

// "_CUEEncoder", for "[CUE Single File Image]": when all tracks of a CD have been collected, it encodes them
// as one file and writes a CUE sheet beside it.
class clDSP_CUEEncoder : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    bool MakeImage(const XListElementValue &options, uint32_t batchId) const;
    bool Encode(const XListElementValue &options, uint32_t batchId, const NTag &album, const XStr &path,
                const STQxAudioInfo &info) const;
    bool WriteCueSheet(const XStr &image, const NTag &album, const std::vector<CueTrack> &tracks) const;
};
