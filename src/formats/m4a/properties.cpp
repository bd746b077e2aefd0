// What the module tells people about a file.

#include "formats/m4a/decoder.h"

#include "audio/audio_texts.h"
#include "core/text/number_format.h"

#include <algorithm>

using namespace lib4pm;

namespace
{

struct ObjectType {
    int Number;
    const wchar_t *Name;
};
// Those that can be decoded.
constexpr ObjectType ObjectTypes[] = {
    {1, L"AAC (Main)"},
    {2, L"AAC (LC)"},
    {3, L"AAC (SSR)"},
    {4, L"AAC (LTP)"},
    {17, L"AAC (LC Error Resilient)"},
    {19, L"AAC (LTP Error Resilient)"},
    {20, L"AAC (SCAL Error Resilient)"},
    {23, L"AAC (LD Error Resilient)"},
    {39, L"AAC Enhanced (LD)"},
};

XStr EncoderText(const AACKind &kind)
{
    const auto known = std::ranges::find(ObjectTypes, kind.ObjectType, &ObjectType::Number);
    XStr text = known == std::end(ObjectTypes) ? L"" : known->Name;
    text += kind.HasSBR ? L" SBR" : L"";
    text += kind.HasPS ? L" PS" : L"";
    return text;
}

// The extensions of AAC make more of the same bits.
int64_t EffectiveBitRate(int64_t bitRatePerChannel, const AACKind &kind)
{
    if (kind.HasSBR)
        bitRatePerChannel = bitRatePerChannel * 12 / 10;
    return kind.HasPS ? bitRatePerChannel * 11 / 10 : bitRatePerChannel;
}

// With those inside of "moov".
XStr DescribeAtoms(file_reader &reader, uint64_t start, uint64_t end, int style, bool isTop = true)
{
    const XStr quote = isTop ? L"'" : L"\"";
    XStrList texts;
    BoxWalker walker(reader, start, end);
    for (Box box; walker.Next(box);) {
        XStr text = quote + AtomTypeToText(box.Type) + quote + L" " + FormatFileSize(box.Size, false, style);
        if (isTop && box.Type == "moov"_box)
            text += L"  [" + DescribeAtoms(reader, box.PayloadStart(), box.End(), style, false) + L"]";
        texts.Add(text);
    }
    return texts.Join(isTop ? L",  " : L", ");
}

}   // namespace

void clDecoder_M4A::FillProperties(NTag &properties)
{
    if (player_->Format().IsFloat) {
        const AACKind kind = player_->Kind();
        const int64_t bitRate = EffectiveBitRate(stream_.BitRate / stream_.Format->nChannels, kind);
        properties.Add(L"Audio Quality",
                       LossyQualityName(bitRate, isRaw_ ? QualitySteps() : QualitySteps{.Medium = 50000}));
        properties.Add(L"Encoder",
                       EncoderText(kind) + (isRaw_ ? XStr(L"  (Header: ") + rawHeader_ + L")" : XStr()));
    } else {
        properties.Add(L"Audio Quality", L"Perfect (Lossless)");
        properties.Add(L"Encoder", L"Apple Lossless (ALAC)");
    }
    AddCommonProperties(properties, !isRaw_);
    if (isRaw_)
        return;
    XStrList contents(properties.GetValue(L"Contains"), L", ");
    for (const mp4track &track : file_.Tracks)
        if (track.IsVideo() && !track.Name.empty())
            contents.Add(L"Video [" + XStr::FromUTF8(track.Name) + L"]");
    if (!contents.IsEmpty())
        properties.SetValue(L"Contains", contents.Join(L", "));
    properties.Add(L"Atoms", DescribeAtoms(*reader_, 0, reader_->size(), ignoreSettings_ ? 1 : 0));
}
