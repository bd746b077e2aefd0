/*
 * Cuts a stream of audio into numbered files of a fixed length, each made by its own child
 * converter. Begin settles the sizes and starts the first piece, Encode fills pieces and moves on
 * when one is full, and End finishes the last one and places all files together. The latest audio
 * is also kept in a tail that opens the next piece, so neighbouring files can overlap.
 */
#include "tasks/length_split.h"

#include "core/files/files.h"

#include <algorithm>

namespace
{

// "lengthms" takes precedence over "length", which is in seconds: 90 gives 90000. Zero or a
// negative length becomes one minute.
int64_t PieceLengthMs(const XListElementValue &options)
{
    const int64_t length = options.Contains(L"lengthms") ? options.Value(L"lengthms").ToInt64()
                                                         : options.Value(L"length").ToInt64() * 1000;
    return length > 0 ? length : 60000;
}

// "gobackms" is a time, whereas "goback" is an index into the choices: 2 means 10000 ms. An index
// out of range means no overlap.
int64_t OverlapMs(const XListElementValue &options)
{
    constexpr int64_t choices[] = {0, 5000, 10000, 20000, 30000};
    if (options.Contains(L"gobackms"))
        return std::max<int64_t>(options.Value(L"gobackms").ToInt64(), 0);
    const int32_t choice = options.IntValue(L"goback");
    return choice > 0 && choice < std::ssize(choices) ? choices[choice] : 0;
}

// Three digits are a minimum: 7 gives "-007", and 1000 gives "-1000".
XStr PieceSuffix(int64_t number)
{
    return XStr::Printf(L"-%03lld", number);
}

}   // namespace

const EncoderDescription &clEncoder_LengthSplit::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::NoMultiCPU, Property::MovesAudio};
    static constexpr EncoderDescription about = {.Extension = NoFileExtension, .Flags = flags};
    return about;
}

// The number of files is an estimate, because effects may change the length.
void clEncoder_LengthSplit::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    const ChosenEncoder encoder(options);
    const int64_t lengthMs = planned.Conversion.Info ? planned.Conversion.Info->Lengthmsec : 0;
    const int64_t pieceMs = std::max<int64_t>(PieceLengthMs(options), 1000);
    for (int64_t number = 1;; ++number) {
        const XStr path = encoder.MakePath(planned.Conversion.FinalDestination, PieceSuffix(number));
        // At least one piece is planned. For 150000 ms in pieces of 60000, number 4 ends the loop,
        // since 3 * 60000 covers the length. If the length is unknown, the files that already
        // exist are listed up to the first gap.
        if (number > 1 && (lengthMs ? (number - 1) * pieceMs >= lengthMs : !FileExists(path)))
            return;
        encoder.AddPlannedFiles(path, planned);
    }
}

bool clEncoder_LengthSplit::Begin(STQxEncoderFluid &conversion)
{
    encoder_ = ChosenEncoder(options_);
    if (encoder_.Name.IsEmpty())
        return Fail(L"Error encoder not specified.");
    destination_ = conversion.FinalDestination;
    conversion_.Encoder = encoder_.Name;
    conversion_.Options = encoder_.Settings;
    conversion_.Tags = encoder_.MakeTags(conversion);
    conversion_.Format = source_;
    conversion_.LengthMs = PieceLengthMs(options_);
    conversion_.QuitEvent = quitEvent_;
    conversion_.PauseEvent = pauseEvent_;
    // At least one second, as in PlanOutputs. With a size of zero, Encode would start new pieces
    // forever without consuming audio.
    pieceBytes_ = std::max(source_.MSToBytes(conversion_.LengthMs), source_.MSToBytes(1000));
    tail_.Init(OverlapMs(options_), source_);
    number_ = 0;
    if (!files_.Begin(destination_))
        return Fail(L"Error: Unable to create a folder beside '" + destination_ + L"' : " +
                    GetLastErrorText());
    return StartPiece();
}

// The overlap is written before any new audio and isn't counted in sent_. With pieces of 60 s and
// an overlap of 5 s, the second file can last 65 s.
bool clEncoder_LengthSplit::StartPiece()
{
    conversion_.Output = files_.Add(encoder_.MakePath(destination_, PieceSuffix(++number_)));
    sent_ = 0;
    piece_ = std::make_unique<clChildConverter>();
    const XAudioBlock overlap = tail_.AsBlock();
    return piece_->Start(conversion_, report_) && piece_->WriteAudio(overlap.Data(), overlap.Used);
}

bool clEncoder_LengthSplit::FinishPiece()
{
    if (!piece_ || !piece_->Finish())
        return false;
    // The flags must be fetched before the converter is destroyed.
    encoderFlags_.Append(piece_->GetEncoderFlags(), false);
    piece_.reset();
    return true;
}

bool clEncoder_LengthSplit::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    for (uint32_t done = 0; done < audio.Used;) {
        // A full piece is only ended when more audio arrives. A source that ends exactly at a
        // boundary thus leaves no extra file with nothing but the overlap.
        if (sent_ == pieceBytes_ && (!FinishPiece() || !StartPiece()))
            return false;
        // A block can span pieces: with 1000 bytes left in this one, a block of 4096 is written as
        // 1000 and 3096.
        const auto part = static_cast<uint32_t>(std::min<int64_t>(audio.Used - done, pieceBytes_ - sent_));
        if (!piece_->WriteAudio(audio.Data() + done, part))
            return false;
        // Pushed along with each write, so that at a change of piece the tail ends exactly where
        // the old piece did.
        tail_.Push(audio.Data() + done, part);
        sent_ += part;
        done += part;
    }
    return true;
}

bool clEncoder_LengthSplit::End(STQxEncoderFluid &conversion)
{
    // After an error, the current piece isn't finished, and nothing is placed.
    const bool isComplete = !conversion.Error && FinishPiece();
    piece_.reset();   // discards an incomplete piece
    const bool replacesPieces =
        conversion.Replaceable.Contains(encoder_.MakePath(destination_, PieceSuffix(1)));
    // If the output is to be dropped, finishing the last piece is enough for success.
    const bool arePlaced = isComplete && (conversion.DropsOutput || files_.Place(conversion, report_));
    files_.Clear();
    if (arePlaced && !conversion.DropsOutput && replacesPieces)
        ReportOlderPieces();
    return arePlaced;
}

// If the source was split into shorter pieces before, the last of them repeat audio of the new ones.
void clEncoder_LengthSplit::ReportOlderPieces() const
{
    XStrList older;
    // Starts after the last piece of this run and stops at the first gap. If five pieces existed
    // and three were made now, "-004" and "-005" are reported. They are not deleted.
    for (int64_t number = number_ + 1;; ++number) {
        const XStr path = encoder_.MakePath(destination_, PieceSuffix(number));
        if (!FileExists(path))
            break;
        older.Add(L"'" + path + L"'");
    }
    if (!older.IsEmpty())
        StdReportInfo(OlderPiecesMessage + older.Join(L", "), report_);
}
