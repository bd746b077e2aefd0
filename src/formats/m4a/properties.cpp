// The properties that the application shows for a file.

#include "formats/m4a/decoder.h"

#include "audio/audio_texts.h"
#include "core/text/number_format.h"

#include <algorithm>

using namespace lib4pm;

namespace
{

// Pairs an object type number with the text shown for it. EncoderText searches by Number and not
// by index, so the table may have gaps, as at 18, 40 and 41.
struct ObjectType {
    int Number;
    const wchar_t *Name;
};
// ISO/IEC 14496-3, table 1.17.
constexpr ObjectType ObjectTypes[] = {
    {1, L"AAC (Main)"},
    {2, L"AAC (LC)"},
    {3, L"AAC (SSR)"},
    {4, L"AAC (LTP)"},
    {5, L"AAC (HE)"},
    {6, L"AAC (SCAL)"},
    {7, L"Twin VQ"},
    {8, L"CELP"},
    {9, L"HVXC"},
    {10, L"RSVD 10"},
    {11, L"RSVD 11"},
    {12, L"TTSI"},
    {13, L"Main Synthetic object"},
    {14, L"Wavetable Synthesis object"},
    {15, L"General MIDI object"},
    {16, L"Algorithmic Synthesis"},
    {17, L"AAC (LC Error Resilient)"},
    {19, L"AAC (LTP Error Resilient)"},
    {20, L"AAC (SCAL Error Resilient)"},
    {21, L"Twin VQ Error Resilient"},
    {22, L"BSAC object Error Resilient"},
    {23, L"AAC (LD Error Resilient)"},
    {24, L"CELP Error Resilient"},
    {25, L"HVXC Error Resilient"},
    {26, L"HILN Error Resilient"},
    {27, L"Parametric object Error Resilient"},
    {28, L"SSC"},
    {29, L"Parametric Stereo (includes SBR)"},
    {30, L"MPEG Surround"},
    {31, L"Signal AOT"},
    {32, L"MPEG-Layer1"},
    {33, L"MPEG-Layer2"},
    {34, L"MPEG-Layer3"},
    {35, L"DST"},
    {36, L"ALS"},
    {37, L"AAC + SLS"},
    {38, L"SLS"},
    {39, L"AAC Enhanced (LD)"},
    {42, L"AAC (xHE USAC)"},
    {43, L"SAOC"},
    {44, L"Low Delay MPEG Surround"},
    {45, L"SAOC"},
};

// Object type 2 with both extensions gives "AAC (LC) SBR PS". A number that is not in the table
// gives no name, so that only the suffixes remain, if there are any.
XStr EncoderText(const AACKind &kind)
{
    const auto known = std::ranges::find(ObjectTypes, kind.ObjectType, &ObjectType::Number);
    XStr text = known == std::end(ObjectTypes) ? L"" : known->Name;
    text += kind.HasSBR ? L" SBR" : L"";
    text += kind.HasPS ? L" PS" : L"";
    return text;
}

// Returns the bit rate at which plain AAC would sound as good: its extensions need fewer bits for the same
// quality.
int64_t EffectiveBitRate(int64_t bitRatePerChannel, const AACKind &kind)
{
    // The factors build on each other: 32000 becomes 38400 with SBR alone and 42240 if PS is
    // added. Each step multiplies before it divides, since 12 / 10 alone would be 1 in integers.
    constexpr int highEfficiency = 5;
    if (kind.ObjectType == highEfficiency)
        bitRatePerChannel = bitRatePerChannel * 12 / 10;
    if (kind.HasSBR)
        bitRatePerChannel = bitRatePerChannel * 12 / 10;
    return kind.HasPS ? bitRatePerChannel * 11 / 10 : bitRatePerChannel;
}

// Lists the atoms at the top level and those in "moov", with their sizes.
XStr DescribeAtoms(file_reader &reader, uint64_t start, uint64_t end, int style, bool isTop = true)
{
    const XStr quote = isTop ? L"'" : L"\"";
    XStrList texts;
    BoxWalker walker(reader, start, end);
    for (Box box; walker.Next(box);) {
        XStr text = quote + AtomTypeToText(box.Type) + quote + L" " + FormatFileSize(box.Size, false, style);
        // The nested call passes false for isTop, so the recursion ends one level below the top,
        // even if a "moov" lies within another one.
        if (isTop && box.Type == "moov"_box)
            text += L"  [" + DescribeAtoms(reader, box.PayloadStart(), box.End(), style, false) + L"]";
        texts.Add(text);
    }
    return texts.Join(isTop ? L",  " : L", ");
}

// Returns an empty text unless the stated peak lies above the average. FillProperties leaves out
// empty texts, so a constant bit rate adds no entry.
XStr DescribeBitRates(const mp4track &track)
{
    return track.HighestBitRate > track.AverageBitRate()
               ? XStr::Printf(L"Highest Bit Rate %u kbps", track.HighestBitRate / 1000)
               : XStr();
}

// Lists the chapters with their lengths.
XStr DescribeChapters(const mp4file &file)
{
    constexpr uint64_t perMillisecond = HundredNanoseconds / 1000;
    const std::vector<SubTrack> chapters = file.SubTracks();
    XStrList texts;
    for (const SubTrack &chapter : chapters) {
        // A chapter that ends before it starts gets the length 0. With Start 50 and End 30 this
        // computes 50 - 50, whereas 30 - 50 would wrap to a huge unsigned number.
        const uint64_t length = std::max(chapter.End, chapter.Start) - chapter.Start;
        // Count() is taken before the text is added, so the numbers start at 1.
        texts.Add(XStr::Printf(L"%d. %s (%s)", texts.Count() + 1, chapter.Title,
                               FormatDuration(static_cast<int64_t>(length / perMillisecond), 1)));
    }
    // A single chapter says nothing about the structure of a file, so at least two are needed for
    // a list.
    return chapters.size() > 1 ? texts.Join(L", ") : XStr();
}

// Names the tracks that are not decoded.
void AddFurtherTracks(const mp4file &file, const mp4track *decoded, XStrList &contents)
{
    // One video track can add two entries, its name and its size. The decoded track is recognized
    // by its address, so the pointer has to refer to an element of file.Tracks. If it is null,
    // each audio track with a language is listed.
    for (const mp4track &track : file.Tracks) {
        if (track.IsVideo() && !track.Name.empty())
            contents.Add(L"Video [" + XStr::FromUTF8(track.Name) + L"]");
        if (track.IsVideo() && track.Width && track.Height)
            contents.Add(XStr::Printf(L"Video Size [%u x %u]", track.Width, track.Height));
        if (track.MediaType == "soun"_box && &track != decoded && !track.Language.empty())
            contents.Add(L"Further Audio Track [" + XStr::FromUTF8(track.Language) + L"]");
    }
}

}   // namespace

void clDecoder_M4A::FillProperties(NTag &properties)
{
    // Float samples mark AAC here, and any other format is taken for ALAC. Without packets_
    // neither the quality nor the encoder is shown.
    if (packets_ && packets_->Format().IsFloat) {
        const AACKind kind = packets_->Kind();
        // The quality is judged per channel: 128000 in stereo counts as 64000 before the
        // extensions are taken into account.
        const int64_t bitRate = EffectiveBitRate(stream_.BitRate / stream_.Format->nChannels, kind);
        properties.Add(L"Audio Quality",
                       LossyQualityName(bitRate, isRaw_ ? QualitySteps() : QualitySteps{.Medium = 50000}));
        properties.Add(L"Encoder",
                       EncoderText(kind) + (isRaw_ ? XStr(L"  (Header: ") + rawHeader_ + L")" : XStr()));
    } else if (packets_) {
        properties.Add(L"Audio Quality", L"Perfect (Lossless)");
        properties.Add(L"Encoder", L"Apple Lossless (ALAC)");
    }
    AddCommonProperties(properties, !isRaw_);
    // What follows describes tracks, chapters and atoms of an MP4 file, which raw AAC does not
    // have.
    if (isRaw_)
        return;
    // The entry may already have a value, so it is split at its separator, extended and joined
    // again instead of being overwritten.
    XStrList contents(properties.GetValue(L"Contains"), L", ");
    AddFurtherTracks(file_, track_, contents);
    if (!contents.IsEmpty())
        properties.SetValue(L"Contains", contents.Join(L", "));
    // Both texts are built before the loop starts, and track_ may be null at this point, hence the
    // check.
    for (const auto &[name, text] :
         {std::pair(L"Encoder Settings", track_ ? DescribeBitRates(*track_) : XStr()),
          {L"Chapters", DescribeChapters(file_)}})
        if (!text.IsEmpty())
            properties.Add(name, text);
    properties.Add(L"Atoms", DescribeAtoms(*reader_, 0, reader_->size(), ignoreSettings_ ? 1 : 0));
}
