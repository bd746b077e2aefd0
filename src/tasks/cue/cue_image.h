#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"
#include "naming/common_spelling.h"
#include "tasks/chosen_encoder.h"
#include "tasks/cue/collected_track.h"
#include "tasks/cue/image_numbers.h"

constexpr int64_t MaxCueTracks = 99;
// The length of the gap before the disc's first track that the audio starts with. If this is missing, the
// tags contain the length of the gap, and silence is written for it.
constexpr const wchar_t *CueGapFrames = L"cuegapframes";

// "[CUE Single File Image]": collects the tracks of a CD for one file with a CUE sheet. Each worker stores
// the samples, format and tags of its track. At the end of the batch, "_CUEEncoder" creates the image from
// them.
class clEncoder_CUEImage : public ChosenEncoderTask
{
protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;

private:
    XStr MakeSamplesPath() const;
    bool FailToWrite() const;

    CommonSpelling plannedSpelling_;
    CueImageNumbers plannedNumbers_;
    CollectedTrack track_;
    XTempFileNoCreate samples_;
    XFile file_;
};
