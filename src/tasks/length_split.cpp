#include "tasks/length_split.h"

#include <algorithm>

namespace
{

int64_t PieceLengthMs(const XListElementValue &options)
{
    const int64_t length = options.Contains(L"lengthms") ? options.Value(L"lengthms").ToInt64()
                                                         : options.Value(L"length").ToInt64() * 1000;
    return length > 0 ? length : 60000;
}

int64_t OverlapMs(const XListElementValue &options)
{
    constexpr int64_t choices[] = {0, 5000, 10000, 20000, 30000};
    if (options.Contains(L"gobackms"))
        return std::max<int64_t>(options.Value(L"gobackms").ToInt64(), 0);
    const int32_t choice = options.IntValue(L"goback");
    return choice > 0 && choice < std::ssize(choices) ? choices[choice] : 0;
}

}   // namespace

const EncoderDescription &clEncoder_LengthSplit::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::NoMultiCPU};
    static constexpr EncoderDescription about = {.Extension = L".IGNORE", .Flags = flags};
    return about;
}

bool clEncoder_LengthSplit::Begin(STQxEncoderFluid &fluid)
{
    encoder_ = ChosenEncoder(options_);
    if (encoder_.Name.IsEmpty())
        return Fail(L"Error encoder not specified.");
    destination_ = fluid.FinalDestination;
    conversion_.Codec = encoder_.Name;
    conversion_.Options = encoder_.Settings;
    conversion_.Tags = encoder_.MakeTags(fluid);
    conversion_.Format = source_;
    conversion_.LengthMs = PieceLengthMs(options_);
    conversion_.QuitEvent = quitEvent_;
    pieceBytes_ = std::max(source_.MSToBytes(conversion_.LengthMs), source_.MSToBytes(1000));
    tail_.Init(OverlapMs(options_), source_);
    number_ = 0;
    finished_.clear();
    return StartPiece();
}

bool clEncoder_LengthSplit::StartPiece()
{
    conversion_.Output = encoder_.MakePath(destination_, XStr::Printf(L"-%03d", ++number_));
    sent_ = 0;
    piece_ = std::make_unique<clChildConverter>();
    const XAudioBlock overlap = tail_.AsBlock();
    return piece_->Start(conversion_, report_) && piece_->WriteAudio(overlap.Data(), overlap.Used);
}

bool clEncoder_LengthSplit::FinishPiece()
{
    if (!piece_ || !piece_->Finish())
        return false;
    finished_.push_back(conversion_.Output);
    piece_.reset();
    return true;
}

bool clEncoder_LengthSplit::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    for (uint32_t done = 0; done < audio.Used;) {
        if (sent_ == pieceBytes_ && (!FinishPiece() || !StartPiece()))
            return false;
        const auto part = static_cast<uint32_t>(std::min<int64_t>(audio.Used - done, pieceBytes_ - sent_));
        if (!piece_->WriteAudio(audio.Data() + done, part))
            return false;
        tail_.Push(audio.Data() + done, part);
        sent_ += part;
        done += part;
    }
    return true;
}

bool clEncoder_LengthSplit::End(STQxEncoderFluid &fluid)
{
    const bool finished = !fluid.Error && FinishPiece();
    piece_.reset();   // what is not whole goes
    ReportFiles(fluid, finished_);
    return finished;
}
