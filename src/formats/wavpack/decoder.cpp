/*
 * Decodes WavPack files with the WavPack library, as PCM, floating point or DSD embedded as DoP.
 * ReadHeader opens the context, collects what is stored of the original file around the audio, and
 * derives the stream's format. PrepareToDecode then corrects the length and checks the start,
 * after which each Decode unpacks one step into unpacked_ and converts it. Frames of the library
 * and of the stream differ for DoP, where two of the former make one of the latter. If the whole
 * audio is decoded, its MD5 sum is computed along the way and compared at the end.
 */
#include "formats/wavpack/decoder.h"

#include "audio/audio_texts.h"
#include "audio/integer_samples.h"
#include "audio/speaker_layout.h"
#include "core/files/companions.h"
#include "core/files/files.h"
#include "core/text/text_tools.h"
#include "engine/bases/trailing_audio.h"
#include "engine/chunk_contents.h"

#include <algorithm>
#include <bit>

namespace
{

constexpr uint32_t StepFrames = 8192;
constexpr wchar_t CannotDecode[] = L"Error cannot decode data, audio file corrupt?";

}   // namespace

const DecoderDescription &clDecoder_WavPack::Describe() const
{
    static constexpr FileType decodes[] = {{L".wv", L"WavPack"}};
    static constexpr const wchar_t *streams[] = {
        L"audio/wavpack", L"application/wavpack", L"audio/x-wavpack", L"application/x-wavpack",
        L"audio/wv",      L"application/wv",      L"audio/x-wv",      L"application/x-wv"};
    static constexpr ModuleOption options[] = {
        {L"Corrupt WavPack File",
         L"CodecOptions\\WavPackIgnoreErrors",
         {L"Stop Decoding on Error", L"Continue Decoding (show error as information)"}},
        {L"DSD Processing", L"CodecOptions\\WavPackDSDProcessing", {L"Decode to PCM", L"Embed as DoP"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"WavPack Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rRiff Chunks\rSample Count\rGapless"
                            L"\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = {},
        .Options = options,
    };
    return description;
}

bool clDecoder_WavPack::Set(std::wstring_view name, STModuleValue &value)
{
    dop_.Set(name);
    return clDecoder::Set(name, value);
}

bool clDecoder_WavPack::ReadHeader()
{
    // If settings are ignored, errors stop the decoding, as with the first choice of the option.
    ignoreErrors_ = !ignoreSettings_ && ChosenOption(L"CodecOptions\\WavPackIgnoreErrors") != 0;
    const bool wantsDoP = dop_.IsChosen(L"CodecOptions\\WavPackDSDProcessing", ignoreSettings_);
    const XStr correctionPath = GetCorrectionPath(input_.Source());
    const bool hasCorrection = !input_.IsRemote() && FileExists(correctionPath);
    if (hasCorrection)
        (void)correction_.Open(correctionPath);   // if that fails, the mode below shows it
    XStr error;
    // The wrapper, the parts of the original file around its audio, is requested only if the input
    // can seek, as its trailing part is at the end of the file. DSD is returned either as bytes of
    // eight one-bit samples, which DoP needs, or converted to PCM.
    context_ = OpenWavPack(input_, correction_,
                           OPEN_NORMALIZE | OPEN_ALT_TYPES | (input_.CanSeek() ? OPEN_WRAPPER : 0) |
                               (wantsDoP ? OPEN_DSD_NATIVE : OPEN_DSD_AS_PCM),
                           error);
    if (!context_)
        return Fail(error);
    mode_ = WavpackGetMode(context_.get());
    qualifyMode_ = WavpackGetQualifyMode(context_.get());
    // The audio of a hybrid file is lossy without its correction file. MODE_WVC tells that the
    // library is really using one.
    if (hasCorrection && (mode_ & MODE_HYBRID) && !(mode_ & MODE_WVC))
        ReportDamage(L"Warning: the correction file can't be read, so that the audio is not lossless.",
                     "Open");
    isDoP_ = IsDSD() && wantsDoP;
    // Cleared first, since they are filled only if the input can seek.
    chunks_ = {};
    originalContents_.Clear();
    if (input_.CanSeek())
        ReadRiffChunks();
    return FindFormat();
}

// Whether the parts of a DSD, CAF or Wave64 file around its audio seem to have tags. In CAF files, many
// programs write only their own name.
static bool HasTags(std::string_view part)
{
    // The length is given because the mark begins with null bytes, at which the string would
    // otherwise end. It is the count 1 of an "info" chunk, followed by the start of its only key.
    // It has to be tested as well as the other marks, because the chunk's own id "info" would
    // match one of them.
    constexpr std::string_view marks[] = {"ID3", "id3", "INFO", "info", "COMT", "DIIN"},
                               onlySoftware("\0\0\0\1encod", 9);   // "encoder", "encoding application"
    const auto contains = [part](std::string_view text) { return part.find(text) != part.npos; };
    return !contains(onlySoftware) && std::ranges::any_of(marks, contains);
}

void clDecoder_WavPack::ReadRiffChunks()
{
    const auto takeWrapper = [this] {
        // The bytes are copied before WavpackFreeWrapper releases them. Freeing them also empties
        // the library's buffer, so that the second call returns the trailer alone and not the
        // header again.
        const uint8_t *const bytes = WavpackGetWrapperData(context_.get());
        XMem wrapper(bytes, bytes + WavpackGetWrapperBytes(context_.get()));
        WavpackFreeWrapper(context_.get());
        return wrapper;
    };
    const XMem header = takeWrapper();
    WavpackSeekTrailingWrapper(context_.get());
    const XMem trailer = takeWrapper();
    chunks_.Read(header, trailer, ignoreSettings_ ? 1 : 0);
    if (chunks_.IsTruncated)
        ReportDamage(L"Riff Chunk is out of file.", "Open");
    const std::string_view start = AsText(header), end = AsText(trailer);
    // AIFF and RF64 files have their contents listed, while for other formats it is only noted
    // that there seem to be tags. For RIFF files this stays empty, as chunks_ covers them.
    if (start.starts_with("FORM") || start.starts_with("RF64"))
        originalContents_ = ListContentsAround(start, end);
    else if (!start.starts_with("RIFF") && (HasTags(start) || HasTags(end)))
        originalContents_ = {L"tags of the original file"};
}

bool clDecoder_WavPack::FindFormat()
{
    // The library returns samples of whole bytes, whose lowest bits may be unused.
    const int bytes = WavpackGetBytesPerSample(context_.get()),
              bits = WavpackGetBitsPerSample(context_.get());
    if (bytes < 1 || bytes > 4 || bits < 1 || bits > bytes * 8)
        return Fail(CannotDecode, "Open");
    total_ = WavpackGetNumSamples64(context_.get());
    const auto channels = static_cast<uint16_t>(WavpackGetNumChannels(context_.get()));
    const uint32_t rate = WavpackGetSampleRate(context_.get());
    // A negative total means that the length is unknown, and it is passed on unchanged.
    stream_.Frames = isDoP_ && total_ > 0 ? total_ / 2 : total_;
    // Audio of 20 bits comes in 3 bytes, which gives 20 valid bits of 24 stored ones. A DoP sample
    // always has 24 bits: a marker byte and two bytes of DSD. So the rate is halved too: DSD64 has
    // 352800 bytes per second and channel, which makes 176400 frames.
    const auto validBits = static_cast<uint16_t>(isDoP_ ? 24 : bits),
               storedBits = static_cast<uint16_t>(isDoP_ ? 24 : bytes * 8);
    stream_.Format = XWaveFormat(channels, isDoP_ ? rate / 2 : rate, storedBits);
    // Has to be set before the comparison with the original format record, which would otherwise
    // be made against an integer format.
    if (mode_ & MODE_FLOAT)
        stream_.Format.SetFormatTag(FormatTag::Float);
    // The format record of the original WAV file is more detailed, but it is used only if it agrees with the
    // library.
    if (!IsDSD() && SameWaveFormat(chunks_.Format, stream_.Format))
        stream_.Format = chunks_.Format;
    else if (const auto speakers = static_cast<uint32_t>(WavpackGetChannelMask(context_.get()));
             std::popcount(speakers) == channels)
        StateSpeakers(stream_.Format, speakers);
    stream_.Format.SetValidBits(validBits, storedBits);
    // For lossless files this is the rate of the decoded audio, not of the file: 44100 Hz with 16
    // bits in stereo gives 176400 * 8 = 1411200. For lossy ones, it is the average of the
    // compressed data, including a correction file.
    stream_.BitRate =
        static_cast<int32_t>(mode_ & MODE_LOSSLESS ? stream_.Format->nAvgBytesPerSec * 8
                                                   : WavpackGetAverageBitrate(context_.get(), true));
    return true;
}

void clDecoder_WavPack::ReadTags(NTag &tags, XStr &kinds)
{
    clApeTaggedDecoder::ReadTags(tags, kinds);
    tags.MergeFrom(chunks_.Elements, false);
}

void clDecoder_WavPack::FillProperties(NTag &properties)
{
    const bool isLossless = mode_ & MODE_LOSSLESS;
    properties.Add(
        L"Audio Quality",
        isLossless ? L"Perfect (Lossless)"
                   : LossyQualityName(static_cast<int64_t>(WavpackGetAverageBitrate(context_.get(), true)) /
                                      stream_.Format->nChannels));
    properties.Add(L"Encoder", XStr::Printf(L"WavPack v%d", WavpackGetVersion(context_.get())));
    XStr settings = isLossless ? L"Lossless" : L"Lossy";
    // The library sets MODE_HIGH together with MODE_VERY_HIGH, so the latter has to be tested
    // first.
    settings += mode_ & MODE_FAST        ? L" Fast"
                : mode_ & MODE_VERY_HIGH ? L" Very High"
                : mode_ & MODE_HIGH      ? L" High"
                                         : L"";
    settings += IsDSD() ? L" [DSD]" : mode_ & MODE_FLOAT ? L" [IEEE Float]" : L"";
    properties.Add(L"Encoder Settings", settings + L" Compression");
    if (!chunks_.Summary.IsEmpty())
        properties.Add(L"Riff Chunks", chunks_.Summary);
    AddCommonProperties(properties, true, mode_ & MODE_MD5 ? XStrList{L"MD5", L"CRC"} : XStrList{L"CRC"});
    if (IsDSD())
        properties.Add(L"DSD Passthrough", isDoP_ ? L"Yes" : L"No");
}

bool clDecoder_WavPack::PrepareToDecode()
{
    // The library counts DSD in bytes, so the rate in bits is eight times as high: 352800 * 8 =
    // 2822400 for DSD64.
    if (isDoP_)
        if (const XStr obstacle = dop_.GetRateWarning(WavpackGetSampleRate(context_.get()) * 8);
            !obstacle.IsEmpty())
            return Fail(obstacle);
    if (total_ >= 0 && input_.CanSeek() && !input_.IsRemote()) {
        // The count can only raise the stated total. The stream's length is then derived again in
        // the same way as in FindFormat.
        total_ = std::max(total_, CountFrames(input_));
        stream_.Frames = isDoP_ ? total_ / 2 : total_;
    }
    // Without seeking, the start can't be examined and is taken as intact. A missing start only
    // causes a warning, but a damaged one stops the conversion unless errors are ignored.
    const WavPackStart start = input_.CanSeek() ? CheckStart(input_) : WavPackStart::Intact;
    if (start == WavPackStart::Missing)
        WarnMissingStart();
    else if (start == WavPackStart::Damaged && !ignoreErrors_)
        return Fail(CannotDecode + AdviseToContinue(L"WavPack"));
    else if (start == WavPackStart::Damaged)
        notices_.Add(CannotDecode);
    // Has to come after the length is settled, because BeginMD5 compares the end of the range with
    // stream_.Frames.
    BeginMD5();
    return true;
}

bool clDecoder_WavPack::Seek(int64_t frame)
{
    // Back at the start, the sum begins anew. From elsewhere, part of the audio would be missing
    // from it, so the check is dropped.
    if (frame == 0)
        BeginMD5();
    else
        md5_.reset();
    // The library refuses to seek to the very end, so it isn't asked to. For DoP, frame 100 is its
    // sample 200.
    return frame == stream_.Frames || WavpackSeekSample64(context_.get(), isDoP_ ? frame * 2 : frame);
}

// Unpacks the next frames. In a damaged part, the library may fail many times before it continues.
bool clDecoder_WavPack::Unpack(uint32_t &count)
{
    constexpr int maxAttempts = 100;
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
        // This is the library's own buffer. It is emptied before each attempt, or else an old
        // message would look like a new error.
        char *const error = WavpackGetErrorMessage(context_.get());
        *error = 0;
        count = WavpackUnpackSamples(context_.get(), unpacked_.data(), StepFrames);
        if (!*error)
            return true;
        if (!ignoreErrors_) {
            Fail(XStr::FromUTF8(error));
            return Fail(CannotDecode + AdviseToContinue(L"WavPack"));
        }
        notices_.Add(XStr::FromUTF8(error));
        // Frames that come along with an error are used. Without any, the next attempt follows.
        if (count)
            return true;
    }
    return false;
}

bool clDecoder_WavPack::Decode(STQxAudioBlock &block)
{
    unpacked_.resize(size_t{StepFrames} * WavpackGetNumChannels(context_.get()));
    uint32_t count;
    if (!Unpack(count))
        return false;
    const int64_t position = WavpackGetSampleIndex64(context_.get());
    block.Last = count == 0 || position == total_;   // the library pauses at the stated end
    // The library returned no frames although some are due. If the total is unknown, and so
    // negative, this is never true, and the end counts as regular.
    if (block.Last && position < total_) {
        if (!ignoreErrors_)
            return Fail(CannotDecode + AdviseToContinue(L"WavPack"));
        notices_.Add(CannotDecode);
    }
    if (position == total_ &&
        WarnIfConcatenated(input_, SkipBlocksWithoutAudio(input_, input_.Tell()), "wvpk", report_))
        md5_.reset();   // while it looks for the stored sum, the library would report the next file as damage
    // Both functions return a view of a member buffer, unpacked_ or samples_, so block.Data is
    // valid only until the next call overwrites it.
    const std::span<uint8_t> samples = isDoP_ ? ToDoP(count) : ToSamples(count);
    block.Data = samples.data();
    block.Length = static_cast<uint32_t>(samples.size());
    // Comes before the check below, because the last block can still contain samples.
    if (md5_)
        AddToMD5(samples);
    if (md5_ && block.Last)
        CheckMD5();
    return true;
}

std::span<uint8_t> clDecoder_WavPack::ToSamples(uint32_t frames)
{
    const size_t count = size_t{frames} * stream_.Format->nChannels;
    const uint32_t bits = stream_.Format->wBitsPerSample;
    // Samples of 32 bits, integer or floating point, already have the right form and need no copy.
    // Others are packed: 8192 frames in stereo with 24 bits become 16384 * 3 = 49152 bytes.
    if (bits == 32)
        return {reinterpret_cast<uint8_t *>(unpacked_.data()), count * 4};
    samples_.resize(unpacked_.size() * 4);
    PackSamples(unpacked_.data(), count, bits, samples_.data());
    return std::span(samples_).first(count * bits / 8);
}

std::span<uint8_t> clDecoder_WavPack::ToDoP(uint32_t frames)
{
    const size_t channels = stream_.Format->nChannels;
    // Two samples of the library become three bytes, so two bytes for each are enough: 8192 frames
    // in stereo need 4096 * 2 * 3 = 24576 of the 32768 bytes. An odd last frame is left out.
    samples_.resize(unpacked_.size() * 2);
    EmbedDSD(
        frames / 2, channels,
        [&](size_t byte, size_t channel) { return unpacked_[byte * channels + channel]; }, samples_.data());
    return std::span(samples_).first(frames / 2 * channels * 3);
}

// Some files store the MD5 sum of the whole audio, so it can be checked only if all of it is decoded.
void clDecoder_WavPack::BeginMD5()
{
    md5_.reset();
    constexpr int checked = MODE_MD5 | MODE_LOSSLESS;
    // Both mode bits are required, hence the comparison with the mask and not just with zero. A
    // range that leaves out the start or the end of the audio rules out the check.
    if (!IsDSD() && (mode_ & checked) == checked && FirstFrame() == 0 && EndFrame() == stream_.Frames)
        md5_.emplace();
}

// The sum is that of the samples in the original file. If that was no WAV file, they may be signed, unsigned
// or big-endian.
void clDecoder_WavPack::AddToMD5(std::span<const uint8_t> samples)
{
    const size_t bytes = stream_.Format->wBitsPerSample / 8;
    // The samples here follow the conventions of WAV, with 8 bits unsigned and wider ones signed.
    // So for each width, a different flag tells that the original was the other way round.
    const bool isOtherSign = qualifyMode_ & (bytes == 1 ? QMODE_SIGNED_BYTES : QMODE_UNSIGNED_WORDS);
    const bool isBigEndian = qualifyMode_ & QMODE_BIG_ENDIAN;
    if (!isOtherSign && (!isBigEndian || bytes == 1)) {
        md5_->Add(samples.data(), samples.size());
        return;
    }
    // Works on a copy, since the samples themselves are the output of Decode.
    XMem source(samples.begin(), samples.end());
    for (auto sample = source.begin(); sample != source.end(); sample += bytes) {
        // Flipping the top bit changes between signed and unsigned. This has to happen before the
        // reversal, while the top byte is still the last: 0x1234 is stored as 34 12, becomes 34 92
        // and then, as big-endian, 92 34.
        if (isOtherSign)
            sample[bytes - 1] ^= 0x80;
        if (isBigEndian)
            std::reverse(sample, sample + bytes);
    }
    md5_->Add(source.data(), source.size());
}

void clDecoder_WavPack::CheckMD5()
{
    // Waits until the thread has processed all samples.
    const AudioMD5::Digest computed = md5_->Finish();
    md5_.reset();
    // The stored sum follows the last frame, so the library reads it when it is asked for another frame.
    std::vector<int32_t> frame(WavpackGetNumChannels(context_.get()));
    // The unpacked frame itself is not used, but the buffer needs room for one sample of each
    // channel.
    WavpackUnpackSamples(context_.get(), frame.data(), 1);
    AudioMD5::Digest stored;
    const auto text = [](const AudioMD5::Digest &digest) {
        return XStr::FromBytesHex(digest.data(), digest.size());
    };
    if (!WavpackGetMD5Sum(context_.get(), stored.data()))
        ReportWrongAudio(L"Could not read MD5 checksum from WavPack file");
    else if (stored != computed)
        ReportWrongAudio(L"WavPack MD5 mismatch, " + text(stored) + L" vs " + text(computed) + L" decoded");
    else
        StdReportInfo(L"WavPack MD5 OK: " + text(stored), report_);
}

// If errors are not ignored, this lets the conversion fail.
void clDecoder_WavPack::ReportWrongAudio(const XStr &text) const
{
    ignoreErrors_ ? ReportDamage(text) : StdReportError(text, report_);
}

void clDecoder_WavPack::CloseStream()
{
    // Errors that were ignored during decoding are collected in notices_ and reported here
    // together.
    notices_.Report(report_, L"errors");
    // There is no context if opening failed. The number of errors has to be read before the
    // context is released.
    if (const int errors = context_ ? WavpackGetNumErrors(context_.get()) : 0)
        ReportWrongAudio(XStr::Printf(L"Error %d CRC errors detected, audio file corrupted.", errors));
    // If decoding stopped early, this also ends the thread that computes the sum.
    md5_.reset();
    // Released before the correction file is closed, as it was opened with it.
    context_.reset();
    correction_.Close();
}
