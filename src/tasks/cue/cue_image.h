#pragma once

#include "core/files/file.h"
#include "tasks/chosen_encoder.h"

constexpr int64_t MostCueTracks = 99;
// Where a track's samples wait for the end of the batch.
XStr GetCueTrackPath(const XListElementValue &options, uint32_t batchId, int64_t track);
void DeleteCueTracks(const XListElementValue &options, uint32_t batchId);

// "[CUE Single File Image]": collects the tracks of a CD for one file with a CUE sheet. Each track leaves its
// samples in a temporary file, and its format and tags in the folder of the batch. The effect that the batch
// runs in the end makes the image of them.
class clEncoder_CUEImage : public ChosenEncoderTask
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &fluid) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;

private:
    bool WriteSilence(int64_t bytes);
    bool WriteDescription(const STQxEncoderFluid &fluid, int64_t track) const;
    bool FailToWrite() const;

    XFile file_;
    int64_t start_ = 0;   // what the file held before
};
