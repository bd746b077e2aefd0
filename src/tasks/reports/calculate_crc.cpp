/*
 * Computes the chosen checksums while the decoded audio passes through, without keeping it. Begin
 * selects them and resets their state, Encode feeds each block to them, and End completes them and
 * adds one line to the shared report, or prints it if there is no batch. The report is opened only
 * in End, so a worker doesn't block the others while it decodes.
 */
#include "tasks/reports/calculate_crc.h"

#include "core/files/files.h"
#include "engine/effect_context.h"
#include "tags/tag.h"
#include "tasks/reports/batch_report.h"

#include <cstring>

#include <zlib.h>

const EncoderDescription &clEncoder_CalcAudioCRC::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::DisableSameFolder,
                                                  Property::DisableConvertToFolder};
    static constexpr EncoderDescription about = {
        .Extension = NoFileExtension, .Flags = flags, .RequiredEffect = L"_CalcAudioCRCShowResults="};
    return about;
}

bool clEncoder_CalcAudioCRC::Begin(STQxEncoderFluid &conversion)
{
    wantsCRC_ = options_.Contains(L"crc");
    wantsMD5_ = options_.Contains(L"md5");
    wantsCorrivex_ = options_.Contains(L"ar") || options_.Contains(L"cv");
    // Corrivex::Begin sets only the limits, so the sum and the position of a previous file must be
    // reset here.
    corrivex_ = {};
    corrivex_.IsCDTrack = corrivex_.Begin(source_, conversion);
    // Without any known option the line would have no checksum, so CRC-32 is the default.
    if (!wantsMD5_ && !wantsCorrivex_)
        wantsCRC_ = true;
    crc_ = 0;
    MD5Init(md5_);
    return true;
}

// Returns false if the audio can't be a CD track.
bool clEncoder_CalcAudioCRC::Corrivex::Begin(const XWaveFormat &format, const STQxEncoderFluid &conversion)
{
    // A duration is rounded to whole sectors before it becomes frames: (180000 ms * 75 + 500) /
    // 1000 = 13500 sectors, and 13500 * 588 = 7938000 frames.
    constexpr int64_t skippedFrames = 2940, sector = 588, sectorsPerSecond = 75;
    NTag tags, properties;
    tags.FromRaw(conversion.TagData);
    properties.FromRaw(conversion.PropsData);
    // Keeps only the digits, so "7,938,000" is read as 7938000.
    XStr digits;
    for (const wchar_t c : properties.GetValue(L"Sample Count"))
        if (c >= L'0' && c <= L'9')
            digits += c;
    // For audio from a pipe only the duration is known, but it is exact enough to find the number of CD
    // sectors.
    const int64_t frames = digits.IsEmpty()
                               ? (conversion.Info->Lengthmsec * sectorsPerSecond + 500) / 1000 * sector
                               : digits.ToInt64();
    int64_t track, total;
    ParseNumberAndTotal(tags.GetValue(L"track"), track, total);
    // Positions start at 1, so the first track counts from frame 2940 on, and a last track of
    // 7938000 frames counts up to 7935060. A track number of 0 means unknown and must not pass for
    // the last track when the total is 0 as well.
    First = track == 1 ? skippedFrames : 0;
    Last = track && track == total ? frames - skippedFrames : INT64_MAX;
    return frames > 0 && format.GetFormatTag() == FormatTag::PCM && format->nChannels == 2 &&
           format->wBitsPerSample == 16 && format->nSamplesPerSec == 44100;
}

void clEncoder_CalcAudioCRC::Corrivex::Add(const uint8_t *frames, size_t bytes)
{
    // Four bytes are one stereo frame of 16 bits, which IsCDTrack ensures. The position advances
    // for frames that are left out, too. A block must contain whole frames, since a remainder is
    // not carried over to the next one.
    for (size_t at = 0; at + 4 <= bytes; at += 4, ++Position) {
        uint32_t frame;
        std::memcpy(&frame, frames + at, sizeof frame);
        // The arithmetic wraps at 32 bits. Frames 5 and 7 at positions 1 and 2 would add 5 + 14 =
        // 19.
        if (Position >= First && Position <= Last)
            Sum += frame * Position;
    }
}

bool clEncoder_CalcAudioCRC::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    // For a null buffer crc32_z returns its initial value, which would discard the checksum so
    // far.
    if (!audio.Used)
        return true;
    if (wantsCRC_)
        crc_ = static_cast<uint32_t>(crc32_z(crc_, audio.Data(), audio.Used));
    if (wantsMD5_)
        MD5Update(md5_, audio.Data(), audio.Used);
    if (wantsCorrivex_ && corrivex_.IsCDTrack)
        corrivex_.Add(audio.Data(), audio.Used);
    return true;
}

XStr clEncoder_CalcAudioCRC::MakeHeader() const
{
    // The effect that shows the results keeps the first two lines in place when it sorts, so the
    // header must remain one line of titles and an empty one.
    return XStr(wantsCRC_ ? L"CRC32\t\t" : L"") + (wantsMD5_ ? L"MD5\t\t\t\t\t" : L"") +
           (wantsCorrivex_ ? L"Corrivex CRC\t\t" : L"") + L"Filename\r\n\r\n";
}

XStr clEncoder_CalcAudioCRC::MakeLine(const STQxEncoderFluid &conversion)
{
    // The name has to come last, directly after a tab or the error mark, because the lines are
    // later sorted by it.
    XStr line;
    if (wantsCRC_)
        line += XStr::Hex32(crc_) + L"\t";
    if (wantsMD5_) {
        uint8_t digest[16];
        // This finishes the MD5 state, so a line can be made only once for each Begin.
        MD5Final(digest, md5_);
        line += XStr::FromBytesHex(digest, sizeof digest) + L"\t";
    }
    if (wantsCorrivex_)   // only CD tracks have this checksum
        line += (corrivex_.IsCDTrack ? XStr::Hex32(corrivex_.Sum) : XStr(L"-")) + L"\t\t";
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    if (conversion.Error || properties.Contains(WhySourceIsKeptElement))
        line += DecodeErrorMark;
    return line + GetSourceNameForReport(conversion) + L"\r\n";
}

bool clEncoder_CalcAudioCRC::End(STQxEncoderFluid &conversion)
{
    if (!batchId_) {
        PrintReport(MakeHeader() + MakeLine(conversion), report_);
        return true;
    }
    XFile report;
    if (OpenBatchReport(report, batchId_, L"CalculateAudioCRC.txt")) {
        // Paths are written with the bytes that they have in the file system: no other encoding can represent
        // all of them.
        const std::string text =
            PathToOS((report.GetSize() == 0 ? MakeHeader() : XStr()) + MakeLine(conversion));
        if (AppendBytes(report, text.data(), text.size()) && report.Close())
            return true;
    }
    return Fail(L"Error writing to file '" + report.Path() + L"' : " + GetLastErrorText());
}
