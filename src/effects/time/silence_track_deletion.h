#pragma once

#include "effects/bases/block_effect.h"

// "Audio CD - Silence Track Deletion": discards the output of a track that contains only silence.
class clDSP_SilenceTrackDeletion : public BlockEffect
{
public:
    bool EndConversion(STQxEncoderFluid &conversion) override;

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool digital_ = false;   // silence means that no channel ever changes
    double level_ = 0;
    std::vector<double> firstFrame_;
    bool hasSound_ = false;
};
