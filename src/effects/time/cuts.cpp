/*
 * Shortens the stream to one section. The Begin methods turn their options into a start and an end
 * in bytes, KeepSection stores these and corrects the stated length, and Process trims the blocks
 * against them. Begin has to run first, as Get also answers from the stored positions.
 */
#include "effects/time/cuts.h"

#include "core/text/number_format.h"
#include "effects/bases/option_values.h"
#include "tags/tag.h"

bool CuttingEffect::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::HasCutAudio)
        return hasCut_;
    if (name == Property::MovesAudio)
        return start_ > 0;
    if (name == Property::MovesAudioSlightly)
        return start_ < input_.MSToBytes(500);
    if (name != Property::CountsFromEnd)
        return BlockEffect::Get(name, value);
    const XListElementValue options(value.Text1);
    // This is answered from the option text alone. A percentage below 100 depends on the total
    // length, just as counting from the end does.
    return options.Contains(L"end") || DecimalOption(options, L"lengthpc", 100) < 100;
}

void CuttingEffect::KeepSection(STQxEncoderFluid &conversion, int64_t start, int64_t end)
{
    start_ = start;
    end_ = end;
    // The extra bytes, just under one frame, make up for positions cut down to whole frames. At
    // 44100 Hz with 4-byte frames 1 ms is 176.4 bytes: byte 176 is only 0.998 ms, but 179 is 1.01
    // ms.
    const auto milliseconds = [&](int64_t bytes) {
        return input_.BytesToMS(bytes + input_->nBlockAlign - 1);
    };
    int64_t length = conversion.Info->Lengthmsec;
    // NoEnd must be ruled out before the conversion, where the addition would overflow. With an
    // unknown length, a cut at the end is noticed only in Process.
    hasCut_ = start > 0 || (end != NoEnd && length > milliseconds(end));
    if (end != NoEnd)
        length = length > 0 ? std::min(length, milliseconds(end)) : milliseconds(end);
    ChangeLength(conversion, std::max<int64_t>(length - milliseconds(start), 0));
}

bool CuttingEffect::Process(STQxAudioBlock &block)
{
    // Both limits become offsets in this block. With a section from 100 to 1000, a 400-byte block
    // at 0 keeps bytes 100 to 400, and one at 800 keeps its first 200 and is the last. Clamping
    // the start to the end keeps the length from going negative.
    const int64_t end = std::clamp<int64_t>(end_ - position_, 0, block.Length);
    const int64_t start = std::clamp<int64_t>(start_ - position_, 0, end);
    hasCut_ = hasCut_ || end < block.Length;   // the stated length may be wrong
    // This needs the block's full length, so it must come before the trimming.
    block.Last = block.Last || position_ + block.Length >= end_;
    block.Data += start;
    block.Length = static_cast<uint32_t>(end - start);
    return true;
}

bool clDSP_Trim::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const int64_t cut = LengthOption(options, L"lengthms", 1000), length = conversion.Info->Lengthmsec;
    // Counting from the end needs a known length; without one nothing is cut. A cut longer than
    // the track leaves nothing.
    if (!options.Contains(L"end"))
        KeepSection(conversion, input_.MSToBytes(cut), NoEnd);
    else
        KeepSection(conversion, 0,
                    length > 0 && cut > 0 ? input_.MSToBytes(std::max<int64_t>(length - cut, 0)) : NoEnd);
    return true;
}

bool clDSP_Grabber::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const int64_t position = LengthOption(options, L"position");
    // At 60000 ms, a position of 10000 from the end starts at 50000. An unknown length gives a
    // start of 0.
    const int64_t start = input_.MSToBytes(
        options.Contains(L"end") ? std::max<int64_t>(conversion.Info->Lengthmsec - position, 0) : position);
    KeepSection(conversion, start, start + input_.MSToBytes(LengthOption(options, L"lengthms", 10000)));
    return true;
}

bool clDSP_MaximumLength::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    int64_t limit = LengthOption(options, L"lengthms", 30000);
    // The stricter limit wins: 50 % of 40000 ms is 20000, which is below the default of 30000.
    const double percent = std::max(DecimalOption(options, L"lengthpc", 100), 0.0);
    // The length is rounded to milliseconds, so 100 % of it must not become a limit.
    if (const auto length = static_cast<double>(conversion.Info->Lengthmsec); length > 0 && percent < 100)
        limit = std::min(limit, static_cast<int64_t>(length * percent / 100));
    KeepSection(conversion, 0, input_.MSToBytes(limit));
    return true;
}

// The tag contains the addresses of the track's start, of the gap, and of the track's end.
bool clDSP_RemoveGaps::Begin(STQxEncoderFluid &conversion, const XListElementValue &)
{
    NTag tags;
    tags.FromRaw(conversion.TagData);
    const XStr text = tags.GetValue(L"_cdgap");
    if (!text.IsEmpty())
        StdReportDebug(L"Got Gap LBA:" + text, report_);
    const XStrList pieces(text, L":");
    // Call this only for an index below the count; the check below tests the count first for that
    // reason.
    const auto address = [&](size_t i) -> int64_t { return static_cast<int32_t>(pieces[i].ToInt64()); };
    // If the gap is the whole track, or outside of it, the tag is wrong.
    bypass_ = pieces.Count() != 3 || address(0) < 0 || address(1) <= address(0) || address(2) < address(1);
    if (bypass_) {
        StdReportInfo(
            L"Gapless information is missing, ensure this DSP effect is used with CD Ripper (R14 or later)",
            report_);
        return true;
    }
    constexpr int64_t sectorsPerSecond = 75;
    const int64_t removedMs = (address(2) - address(1)) * 1000 / sectorsPerSecond;
    StdReportInfo(L"GAP Removal DSP: Removing " + FormatDuration(removedMs, 3), report_);
    // For 0:1500:1650 the gap is 150 sectors or 2000 ms, and 1500 sectors stay: 882000 frames at
    // 44100 Hz. Multiplying by the frame size last keeps the end on a whole frame.
    KeepSection(conversion, 0,
                (address(1) - address(0)) * input_->nSamplesPerSec / sectorsPerSecond * input_->nBlockAlign);
    return true;
}
