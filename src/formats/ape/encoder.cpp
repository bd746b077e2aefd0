/*
 * Writes Monkey's Audio files through an ApeWriter and, on request, checks the result by decoding
 * it again. Begin refuses unsuitable formats before it creates the file, then sets up the writer
 * and, for verification, an MD5 sum. Encode gives the same bytes to both. End finishes and closes
 * the file before Verify opens it anew and compares the sums.
 */
#include "formats/ape/encoder.h"

#include "core/files/files.h"
#include "formats/ape/error.h"
#include "formats/ape/reader.h"

#include <algorithm>
#include <array>

// Accepts 1000, 2000, 3000, 4000 and 5000. Any other number, such as 2500, becomes 2000.
static int ChooseLevel(const XListElementValue &options)
{
    const int level = options.IntValue(L"c");
    return level >= 1000 && level <= 5000 && level % 1000 == 0 ? level : 2000;
}

const EncoderDescription &clEncoder_APE::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".ape", .IsLossless = true};
    return description;
}

int64_t clEncoder_APE::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                        int64_t milliseconds)
{
    static constexpr int64_t sizesOf711[] = {474, 464, 462, 458, 456};   // by the level
    // Scales the size of the uncompressed audio: 10 seconds at 176400 bytes per second and level
    // 3000 give 1764000 * 462 / 711 = 1146227 bytes.
    return info.WFXEx.nAvgBytesPerSec * milliseconds / 1000 * sizesOf711[ChooseLevel(options) / 1000 - 1] /
           711;
}

bool clEncoder_APE::CanWrite(const XWaveFormat &audio) const
{
    const uint16_t tag = audio.GetFormatTag();
    const int channels = audio->nChannels, bits = audio->wBitsPerSample;
    const std::pair<bool, const wchar_t *> requirements[] = {
        {channels >= 1 && channels <= 32, L"Error Monkey accepts only up to 32 channels."},
        {tag == FormatTag::PCM || tag == FormatTag::Float, L"Error Monkey accepts only PCM audio source."},
        {bits == 8 || bits == 16 || bits == 24 || bits == 32,
         L"Error Monkey accepts 32, 24, 16 & 8 bit audio."},
    };
    bool isMet = true;
    // Fail stands before isMet, so each unmet requirement is reported and not just the first.
    for (const auto &[holds, message] : requirements)
        isMet = (holds || Fail(message, "BeginConversion")) && isMet;
    // From 3 to 32 channels pass the list above but end here, with an exception instead of a false
    // result.
    if (isMet && channels > 2)
        throw std::runtime_error(ApeError::Channels);
    if (isMet && (bits == 32 || tag == FormatTag::Float))
        return FailForSampleType(XStr::FromUTF8(ApeError::BitDepth), "BeginConversion");
    return isMet;
}

bool clEncoder_APE::Begin(STQxEncoderFluid &conversion)
{
    if (!CanWrite(source_.WithoutEmptyBytes()))
        return false;
    if (!SetOutputFormat(source_.WithoutEmptyBytes()))
        return Fail(L"Error converting audio data.", "BeginConversion");
    if (!file_.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.",
                    "BeginConversion");
    // Uses the output format, so it has to follow SetOutputFormat.
    const ApeFormat format = {ChooseLevel(options_), output_->nChannels, output_->wBitsPerSample,
                              output_->nSamplesPerSec};
    StdReportDebug(XStr(L"Monkey Audio Compression Mode: ") + format.LevelName(), report_);
    // A negative length counts as 0. The extra millisecond keeps the block count from falling
    // short through rounding: 1000 ms at 44100 Hz gives 44144 blocks instead of 44100.
    const int64_t milliseconds = std::max<int64_t>(conversion.Info->Lengthmsec, 0) + 1;
    writer_.emplace(file_, format, milliseconds * format.SampleRate / 1000);
    // Discards the sum of an earlier conversion, since its presence alone decides whether End
    // verifies.
    sourceDigest_.reset();
    if (options_.Contains(L"v"))
        MD5Init(sourceDigest_.emplace());
    return true;
}

bool clEncoder_APE::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    writer_->Add(audio.Data(), audio.Used);
    if (sourceDigest_)
        MD5Update(*sourceDigest_, audio.Data(), audio.Used);
    if (sourceDigest_ && block.Last)
        block.ActionText = L"Monkey's Audio Encoder: Verifying Written File...";
    return true;
}

bool clEncoder_APE::End(STQxEncoderFluid &conversion)
{
    // After an error the file stays unfinished, but the writer is still destroyed before its file
    // is closed.
    if (writer_ && !conversion.Error)
        writer_->Finish();
    writer_.reset();
    // Must come before Verify, which opens the path again and needs the complete file.
    if (!file_.Close())
        return Fail(L"Error writing to file '" + file_.Path() + L"': " + GetLastErrorText(), "EndConversion");
    if (conversion.Error || !sourceDigest_)
        return true;
    if (!Verify())
        return Fail(L"Error audio file failed verification '" + file_.Path() + L"'.", "EndConversion");
    StdReportInfo(PassedVerificationMessage, report_);
    return true;
}

// Decodes the file and compares its MD5 sum with that of the encoded audio.
bool clEncoder_APE::Verify()
try {
    XFile file;
    if (!file.OpenRead(file_.Path()))
        return false;
    ApeReader reader([&](int64_t at, void *out, size_t bytes) { return file.ReadAt(at, out, bytes); },
                     file.GetSize());
    constexpr size_t blocks = 65536;
    XMem samples(blocks * reader.Format().BlockBytes());
    MD5Context context;
    MD5Init(context);
    // Read returns 0 at the end of the audio, which ends the loop.
    while (const size_t read = reader.Read(samples.data(), blocks))
        MD5Update(context, samples.data(), read * reader.Format().BlockBytes());
    uint8_t written[16], expected[16];
    MD5Final(written, context);
    // This finishes the stored sum, so Verify can run only once for each Begin.
    MD5Final(expected, *sourceDigest_);
    return std::ranges::equal(written, expected);
} catch (const std::runtime_error &) {
    // A file that cannot be decoded counts as a failed verification.
    return false;
}
