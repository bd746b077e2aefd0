#include "formats/external/decoder.h"

#include "core/exceptions.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"
#include "engine/audio_signatures.h"
#include "engine/bases/tags_around.h"
#include "engine/bases/trailing_audio.h"
#include "formats/external/asf_tags.h"
#include "formats/external/container_check.h"
#include "formats/external/frame_check.h"
#include "formats/external/sample_codec.h"
#include "tags/ape/apev2.h"
#include "tags/common_names.h"
#include "tags/id3/id3v2.h"
#include "tags/matroska/matroska_tags.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace
{

constexpr wchar_t NotTaggable[] = L"Tagging not supported for this format.";

enum class TagKind { None, APEAndID3, Matroska, ASF };

TagKind TagKindOf(const XStr &path)
{
    constexpr std::pair<const wchar_t *, TagKind> kinds[] = {
        {L".tak", TagKind::APEAndID3},   {L".tta", TagKind::APEAndID3}, {L".dts", TagKind::APEAndID3},
        {L".dtshd", TagKind::APEAndID3}, {L".mkv", TagKind::Matroska},  {L".mka", TagKind::Matroska},
        {L".webm", TagKind::Matroska},   {L".weba", TagKind::Matroska}, {L".wma", TagKind::ASF}};
    if (XMediaFile::IsURL(path))
        return TagKind::None;
    for (const auto &[extension, kind] : kinds)
        if (GetFileExtension(path).Equals(extension, true))
            return kind;
    return TagKind::None;
}

bool IsTaggable(const XStr &path)
{
    const TagKind kind = TagKindOf(path);
    return kind == TagKind::APEAndID3 || kind == TagKind::Matroska;
}

// Whether the file has a wrong extension, and is of a format whose tags other decoders read. DTS audio may
// really be in a Wave file.
bool IsOfOtherFormat(XMediaFile &file, const XStr &path)
{
    char head[AudioSignatureBytes] = {};
    if (!file.IsOpen() || !file.CanSeek() ||
        !file.ReadAt(0, head, std::min<int64_t>(sizeof head, file.GetSize())))
        return false;
    // Many formats can begin with an ID3 tag.
    const wchar_t *const extension = FindAudioExtension({head, sizeof head});
    return extension && !IsOneOfNoCase(extension, {L".mp3", L".aac", L".wma"}) &&
           !(GetFileExtension(path).Equals(L".dts", true) && extension == std::wstring_view(L".wav"));
}

}   // namespace

const DecoderDescription &clDecoder_FFmpeg::Describe() const
{
    static constexpr FileType decodes[] = {{L".tak", L"Tom's Audio Kompressor"},
                                           {L".shn", L"Shorten"},
                                           {L".ac3", L"AC-3"},
                                           {L".eac3", L"E-AC-3"},
                                           {L".mka", L"Matroska Audio"},
                                           {L".weba", L"Web Audio"},
                                           {L".vqf", L"TwinVQ"},
                                           {L".dts", L"DTS"},
                                           {L".dtshd", L"DTS-HD"},
                                           {L".tta", L"True Audio"},
                                           {L".mlp", L"MLP"},
                                           {L".ts", L"MPEG-TS"},
                                           {L".ra", L"Real Audio"},
                                           {L".rm", L"Real Audio"},
                                           {L".voc", L"Creative Voice"},
                                           {L".au", L"AU/SND"},
                                           {L".snd", L"AU/SND"},
                                           {L".amr", L"AMR"},
                                           {L".awb", L"AMR"},
                                           {L".wma", L"Windows Media Audio"}};
    static constexpr const wchar_t *streams[] = {L"application/vnd.apple.mpegurl", L"audio/mpegurl",
                                                 L"audio/x-mpegurl", L"application/mpegurl",
                                                 L"application/x-mpegurl"};
    static constexpr DecoderDescription description = {
        .Description = L"FFmpeg Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = nullptr,
        .DefaultPropertyElements = nullptr,
        .IDTagOptions = {},
        .Options = {},
    };
    return description;
}

bool clDecoder_FFmpeg::Get(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::CanWriteIDTags)
        return clDecoder::Get(name, value);
    value.Number = IsTaggable(value.Text1);
    return !value.Text1.IsEmpty();
}

bool clDecoder_FFmpeg::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::TemporaryFile)
        copiedFile_ = value.Text1;
    wantsBest_ |= name == Property::ScanningReplayGain ||
                  (name == Property::DecodeAs && value.Text1 == L"Highest Quality");
    if (name != Property::EventQuit)
        return clDecoder::Set(name, value);
    if (!value.Text1.IsEmpty())
        quit_.Open(value.Text1);
    return true;
}

bool clDecoder_FFmpeg::Open(STDecoderOpenRequest &request)
{
    setup_ = {};
    setup_.Source = request.FileName;
    setup_.QuitDescriptor = quit_.Descriptor();
    return clDecoder::Open(request);
}

bool clDecoder_FFmpeg::ReadHeader()
{
    fileSize_ = input_.GetSize();
    process_.reset();
    setup_.LimitsReadAhead = EndFrame() >= 0;   // so that damage after the range is not reported
    setup_.SampleCodec = GuessSampleCodec(input_, wantsBest_);
    header_ = ReadAudioHeader(input_);
    if (header_ && !WillDecode()) {
        stream_.Format = XWaveFormat(header_->Channels, header_->SampleRate, BitsOf(setup_.SampleCodec));
        SetLength(header_->DurationMs, header_->BitRate());
        return true;
    }
    FindEnd();
    if (input_.IsRemote())
        input_.Close();   // ffmpeg opens its own connection
    if (!Start(0))
        return false;
    const ffmpegInputParser::Stream *const source = process_->Diagnostics().decodedStream();
    const XStr codec = source ? ExactSampleCodec(*source, wantsBest_) : setup_.SampleCodec;
    if (std::exchange(setup_.SampleCodec, codec) != codec && !Start(0))
        return false;
    stream_.Format = process_->Format();
    const ffmpegInputParser &diagnostics = process_->Diagnostics();
    if (header_)   // more exact than what ffmpeg prints
        SetLength(header_->DurationMs, header_->BitRate());
    else if (setup_.LengthWithPausesMs > 0)
        SetLength(setup_.LengthWithPausesMs, diagnostics.bitRate);
    else
        SetLength(diagnostics.durationMs, diagnostics.bitRate);
    return true;
}

void clDecoder_FFmpeg::SetLength(int64_t durationMs, int32_t bitRate)
{
    stream_.Frames = (durationMs / 1000.0) * stream_.Format->nSamplesPerSec + 0.5;
    stream_.AreFramesEstimated = true;
    stream_.BitRate = bitRate;
}

bool clDecoder_FFmpeg::Start(double seconds)
try {
    setup_.StartSeconds = seconds;
    framesToSkip_ = 0;
    isAtStart_ = false;
    process_.emplace(setup_);
    isAtStart_ = seconds == 0;
    return true;
} catch (const KL::user_abort &) {
    return false;
} catch (const KL::invalid_input &error) {
    StdReportDebug(PathFromOS(error.what()), report_, "SetPosition");
    return Fail(L"File could not be decoded", "SetPosition");
} catch (const std::runtime_error &error) {
    return Fail(L"FFmpeg error: " + PathFromOS(error.what()), "SetPosition");
}

void clDecoder_FFmpeg::ReadTags(NTag &tags, XStr &kinds)
{
    // Other decoders leave it files with their own extensions, such as those of QuickTime.
    const XStr extension = GetFileExtension(setup_.Source);
    const bool isOfOtherFormat =
        std::ranges::any_of(Describe().Decodes,
                            [&](const FileType &type) { return extension.Equals(type.Extension, true); }) &&
        IsOfOtherFormat(input_, setup_.Source);
    if (isOfOtherFormat)
        ReportDamage(L"Some tags may be missing, since the extension of this file is wrong. Rename it.",
                     "ReadIDTags");
    switch (isOfOtherFormat ? TagKind::None : TagKindOf(setup_.Source)) {
    case TagKind::APEAndID3:
        return AddTagsAround(tags, kinds);
    case TagKind::Matroska:
        if (MatroskaTags::Read(setup_.Source, tags, report_) || (!process_ && !Start(0)))
            return;
        break;   // the tags are damaged, but ffmpeg may have read some of them
    case TagKind::ASF:
        if (!ReadASFTags(input_, tags, hasTimedLyrics_))
            ReportDamage(L"The tags of this file are damaged.", "ReadIDTags");
        return AddTagsAround(tags, kinds);
    case TagKind::None:
        AddTagsAround(tags, kinds);
        if (!process_ || (input_.CanSeek() && TagID3v2(input_).IsPresent()))
            return;   // ffmpeg would return a part of its fields, with other names
        break;
    }
    NTag others;
    for (const auto &[name, value] : process_->Diagnostics().metadata)
        if (!value.IsEmpty())
            others.Add(name, DecodeTagText(PathToOS(value)));   // old files have other encodings
    UseFieldNames(others);
    tags.MergeFrom(others, false);
}

void clDecoder_FFmpeg::FillProperties(NTag &properties)
{
    if (header_)
        properties.Add(L"Encoder", header_->Codec);
    else
        for (const ffmpegInputParser::Stream &stream : process_->Diagnostics().streams)
            if (stream.type == L"Audio")
                properties.Add(L"Encoder", stream.codec);
    if (!tagKinds_.IsEmpty())
        properties.Add(L"ID Tag", tagKinds_);
}

XStrList clDecoder_FFmpeg::ListFurtherContents() const
{
    XStrList contents;
    if (!process_)
        return contents;
    const ffmpegInputParser &diagnostics = process_->Diagnostics();
    if (diagnostics.hasFilm())
        contents.Add(L"video");
    if (diagnostics.hasFurtherAudio())
        contents.Add(L"further audio tracks");
    if (diagnostics.hasAttachments())
        contents.Add(L"attachments");
    if (diagnostics.chapterCount > 1)
        contents.Add(L"chapters");
    if (hasTimedLyrics_)
        contents.Add(L"synchronized lyrics");
    return contents;
}

void clDecoder_FFmpeg::FillAudioInfo(STQxAudioInfo &info)
{
    clDecoder::FillAudioInfo(info);
    info.FileSize = fileSize_;
}

// ffmpeg would play tags and other data after the audio as noise, or lose the last frame because of them.
void clDecoder_FFmpeg::FindEnd()
{
    if (input_.IsRemote() || !input_.IsOpen())
        return;
    statedEnd_ = FindStatedEnd(input_);
    const int64_t end = statedEnd_ ? statedEnd_->Offset - statedEnd_->HiddenBytes
                                   : fileSize_ - TagAPEv2(input_).TrailingTagSize();
    setup_.End = end < fileSize_ ? end : 0;
    setup_.LengthWithPausesMs = LengthWithPauses(input_, end);
}

bool clDecoder_FFmpeg::PrepareToDecode()
{
    if (statedEnd_ && statedEnd_->Offset > fileSize_)
        WarnTruncated();
    else if (statedEnd_ && !statedEnd_->Signature.empty())
        WarnIfConcatenated(input_, statedEnd_->Offset, statedEnd_->Signature, report_);
    else if (statedEnd_ && !HasOnlyTagsAfter(input_, statedEnd_->Offset))
        WarnAudioAfterEnd(report_);
    if (setup_.LengthWithPausesMs > 0)
        ReportDamage(L"Warning: the pauses of this recording become silent, since FFmpeg can't decode their "
                     L"background noise.",
                     "Open");
    if (input_.IsOpen() && HasDamagedStructure())
        ReportDamage(L"Warning: the file is damaged, some of its audio may be missing.", "Open");
    return true;
}

// Films have so many packets that checking them would delay playback.
bool clDecoder_FFmpeg::HasDamagedStructure()
{
    const bool hasFilm = process_->Diagnostics().hasFilm();
    const int64_t end = setup_.End ? setup_.End : fileSize_;
    if (TagKindOf(setup_.Source) == TagKind::Matroska)
        return HasDamagedClusters(setup_.Source, !hasFilm);
    return HasDamagedFrames(input_, end) || HasDamagedASFPackets(input_) || HasDamagedRealPackets(input_) ||
           (!hasFilm && HasDamagedTransportPackets(input_, end));
}

// ffmpeg reports each frame of a pause as an error. Real damage is found by HasDamagedFrames.
static bool IsAboutPause(const XStr &line)
{
    return line.StartsWith(L"[amr") || line.StartsWith(L"Error while decoding stream");
}

bool clDecoder_FFmpeg::Decode(STQxAudioBlock &block)
try {
    constexpr int64_t blockFrames = 4096;
    if (!process_)
        return false;
    isAtStart_ = false;
    const size_t frameBytes = stream_.Format->nBlockAlign;
    buffer_.resize(blockFrames * frameBytes);
    while (framesToSkip_ > 0) {
        const int64_t frames = std::min(framesToSkip_, blockFrames);
        // Ignores damage before the range, except in the last two seconds: ffmpeg may already decode the
        // range then.
        if (framesToSkip_ > 2 * int64_t{stream_.Format->nSamplesPerSec})
            process_->ForgetComplaints();
        framesToSkip_ = process_->Read(buffer_.data(), frames * frameBytes) > 0 ? framesToSkip_ - frames : 0;
    }
    size_t length = process_->Read(buffer_.data(), buffer_.size());
    block.Last = length < buffer_.size();
    if (block.Last)
        AppendHiddenSamples(length);
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(length);
    const ffmpegInputParser &diagnostics = process_->Diagnostics();
    const bool isDamaged = diagnostics.hasDamage && diagnostics.isLossless();
    if (block.Last || isDamaged)
        for (const XStr &line : diagnostics.complaints)
            if (setup_.LengthWithPausesMs == 0 || !IsAboutPause(line))
                ReportDamage(L"FFmpeg: " + line, "DecodeBlock");
    if (block.Last && diagnostics.changesFormat)
        WarnFormatChange();
    if (block.Last && diagnostics.complaints.IsEmpty() && LacksAudio())
        WarnMissingAudio();
    return !isDamaged || Fail(L"Error cannot decode data, audio file corrupt?", "DecodeBlock");
} catch (const KL::user_abort &) {
    return false;
} catch (const std::runtime_error &error) {
    return Fail(L"Decode error: " + PathFromOS(error.what()), "DecodeBlock");
}

void clDecoder_FFmpeg::AppendHiddenSamples(size_t &length)
{
    const auto size = statedEnd_ ? static_cast<size_t>(statedEnd_->HiddenBytes) : 0;
    buffer_.resize(length + size);
    if (size > 0 && input_.ReadAt(setup_.End, &buffer_[length], size))
        length += size;
}

// Whether less audio was decoded than the file states. ffmpeg skips elements of a Matroska file whose
// identifier is damaged, the start of an MLP file whose first header is, and some damaged packets, without
// any message.
bool clDecoder_FFmpeg::LacksAudio()
{
    const ffmpegInputParser &diagnostics = process_->Diagnostics();
    const int64_t rate = stream_.Format->nSamplesPerSec;
    if (GetFileExtension(setup_.Source).Equals(L".mlp", true) && setup_.StartSeconds == 0 &&
        input_.IsOpen()) {
        constexpr int64_t tolerance = 200;   // the last unit may not be full
        const int64_t frames = CountMLPFrames(input_, setup_.End ? setup_.End : fileSize_, rate);
        return static_cast<int64_t>(process_->FramesRead()) + tolerance < frames;
    }
    const bool isTransport = GetFileExtension(setup_.Source).Equals(L".ts", true);
    if ((!isTransport && TagKindOf(setup_.Source) != TagKind::Matroska) || setup_.StartSeconds > 0 ||
        diagnostics.isDurationEstimated || diagnostics.hasFilm() || diagnostics.hasFurtherAudio())
        return false;
    // Time stamps are rounded. The first packet of a lossy codec may only prepare the decoder; those of
    // Windows Media Audio are the longest.
    constexpr int64_t losslessMs = 20, lossyMs = 10, firstPacketFrames = 2048;
    const int64_t toleranceMs =
        diagnostics.isLossless() ? losslessMs : lossyMs + firstPacketFrames * 1000 / rate;
    const auto decodedMs = static_cast<int64_t>(process_->FramesRead()) * 1000 / rate;
    if (isTransport) {
        // The clock of a broadcast runs on between two recordings that were joined.
        constexpr int64_t maxPauseMs = 600'000;
        const int64_t missingMs = diagnostics.durationMs - decodedMs;
        return missingMs > toleranceMs && missingMs < maxPauseMs;
    }
    // A negative start is the delay of the encoder, which is left out.
    return decodedMs + toleranceMs < diagnostics.durationMs - std::abs(diagnostics.startMs);
}

// ffmpeg seeks by time stamps, which are wrong by a millisecond, or by 100 in WMA files. That suffices for
// playback. A decode range, and an excerpt that is compared with others, must begin with the exact sample, so
// their start is found by decoding from the start of the file.
bool clDecoder_FFmpeg::Seek(int64_t frame)
{
    if (frame != FirstFrame() && !IsExcerpt())
        return Start(static_cast<double>(frame) / stream_.Format->nSamplesPerSec);
    if (!isAtStart_ && !Start(0))
        return false;
    framesToSkip_ = frame;
    return true;
}

// Returns the original path, since the extension determines the kind of tags, and a temporary copy may have
// another one.
const XStr &clDecoder_FFmpeg::OriginalPath(const XStr &path) const
{
    return copiedFile_.IsEmpty() ? path : copiedFile_;
}

bool clDecoder_FFmpeg::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    switch (TagKindOf(OriginalPath(path))) {
    case TagKind::APEAndID3:
        return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
            WriteStdTags(file, tags, removed);
            return true;
        });
    case TagKind::Matroska:
        return MatroskaTags::Write(path, tags, report_, removed);
    default:
        return Fail(NotTaggable, "WriteIDTags");
    }
}

// Changes the kinds of tags that the file has. If it has neither an APE nor an ID3v2 tag, adds an APE tag.
void clDecoder_FFmpeg::WriteStdTags(XFile &file, const NTag &tags, const XStrList &removed) const
{
    TagsAround stored(file);
    id3Overrides_.Apply(stored.ID3v2);
    TagsAround::Kinds kinds = stored.Present();
    kinds.Ape |= !kinds.ID3v2;
    stored.Change(kinds, tags, removed);
}

bool clDecoder_FFmpeg::RemoveTags(const XStr &path)
{
    if (!IsTaggable(OriginalPath(path)))
        return Fail(NotTaggable, "DeleteATag");
    if (TagKindOf(OriginalPath(path)) == TagKind::Matroska)
        return MatroskaTags::Delete(path, {}, report_);
    return UpdateFile(path, "DeleteStdTags", [](XFile &file) {
        TagsAround tags(file);
        tags.Ape.MaxSearched = TagAPEv2::LongSearch;   // conversions would find a tag before other data
        tags.Remove();
        return true;
    });
}
