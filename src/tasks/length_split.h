#pragma once

#include "audio/audio_tail.h"
#include "engine/child_converter.h"
#include "tasks/chosen_encoder.h"
#include "tasks/split_files.h"

// "[Length Split]": cuts the audio into pieces of one length ("lengthms"), each a file of its own. On request
// every piece but the first begins with the last seconds of the one before it ("gobackms").
class clEncoder_LengthSplit : public ChosenEncoderTask
{
protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &fluid) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;

private:
    bool StartPiece();
    bool FinishPiece();

    ChosenEncoder encoder_;
    XStr destination_;
    ChildConversion conversion_;   // of the piece
    int64_t pieceBytes_ = 0;
    int64_t sent_ = 0;   // of new audio to the piece
    XAudioTail tail_;
    std::unique_ptr<clChildConverter> piece_;
    int number_ = 0;
    SplitFiles files_;
};
