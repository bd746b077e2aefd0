#pragma once

#include "engine/bases/effect.h"
#include "tasks/cue/cue_sheet.h"

// What an image is made of.
struct CueImageLayout {
    struct Piece {
        XStr Path;
        int64_t Start;
        int64_t Size;
    };

    std::vector<Piece> Pieces;
    int64_t Bytes = 0;
    std::vector<CueTrack> Tracks;
};

// "_CUEEncoder", for "[CUE Single File Image]": when all tracks of a CD have been collected, it encodes them
// as one file and writes a CUE sheet beside it.
class clDSP_CUEEncoder : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    bool MakeImage(const XListElementValue &options, uint32_t batchId) const;
    bool Encode(const XListElementValue &options, const CueImageLayout &image, const NTag &album,
                const XStr &path, const STQxAudioInfo &info) const;
    bool WriteCueSheet(const XStr &image, const NTag &album, const std::vector<CueTrack> &tracks) const;
};
