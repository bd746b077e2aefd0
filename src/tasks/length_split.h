#pragma once

#include "audio/audio_tail.h"
#include "engine/child_converter.h"
#include "tasks/chosen_encoder.h"
#include "tasks/split_files.h"

// The start of an information line, which the user should see.
constexpr std::wstring_view OlderPiecesMessage =
    L"These older pieces were not replaced, and may repeat audio of the new ones: ";

// "[Length Split]": splits the audio into files of equal length ("lengthms"). With "gobackms", each file
// except the first starts with the end of the previous one.
class clEncoder_LengthSplit : public ChosenEncoderTask
{
protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;

private:
    bool StartPiece();
    bool FinishPiece();
    void ReportOlderPieces() const;

    ChosenEncoder encoder_;
    XStr destination_;
    ChildConversion conversion_;   // for the current piece
    int64_t pieceBytes_ = 0;
    int64_t sent_ = 0;   // bytes in the current piece, without the overlap
    XAudioTail tail_;
    std::unique_ptr<clChildConverter> piece_;
    int number_ = 0;
    SplitFiles files_;
};
