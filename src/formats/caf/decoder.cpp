/*
 * Presents a CAF file to the engine: its format, properties and tags, and its samples if they are
 * linear PCM. ReadHeader has the file parsed into handler_ and derives the place and length of the
 * audio, which the properties and the decoding then use, so it must succeed first. Decode reads at
 * absolute offsets computed from position_, so Seek merely sets that number. Edits do not use
 * handler_: EditInfo parses the file to be changed again and passes the new entries to
 * WriteCAFInfoChunk.
 */
#include "formats/caf/decoder.h"

#include "audio/audio_texts.h"
#include "core/text/number_format.h"
#include "engine/bases/tags_around.h"
#include "formats/aiff/byte_order.h"
#include "formats/caf/tags.h"
#include "tags/common_names.h"

#include <algorithm>
#include <stdexcept>

// Ids have exactly four characters, so "aac " needs its space. Unlike the ids of chunks, they are
// compared in one spelling only.
static const wchar_t *FormatName(std::string_view id)
{
    constexpr std::pair<std::string_view, const wchar_t *> names[] = {{"lpcm", L"Uncompressed (lpcm)"},
                                                                      {"alac", L"Apple Lossless"},
                                                                      {"aac ", L"aac"},
                                                                      {".mp1", L"mp1"},
                                                                      {".mp2", L"mp2"},
                                                                      {".mp3", L"mp3"},
                                                                      {"MAC3", L"mac3"},
                                                                      {"MAC6", L"mac6"},
                                                                      {"alaw", L"alaw"},
                                                                      {"ulaw", L"ulaw"},
                                                                      {"ima4", L"ima4"}};
    for (const auto &[known, name] : names)
        if (id == known)
            return name;
    return L"Unknown";
}

// The tables are static because the returned description refers to them. The order of the padding
// choices matters: ChosenPadding in tags.cpp computes the size from the number of the choice.
const DecoderDescription &clDecoder_CAF::Describe() const
{
    static constexpr FileType decodes[] = {{L".caf", L"Core Audio Format"}};
    static constexpr ModuleOption tagOptions[] = {
        {L"Info Chunk Position",
         L"Tagging\\CAFInfoPos",
         {L"[data]  [info]", L"[info]  [optional padding]  [data]"}},
        {L"Info Padding Size",
         L"Tagging\\CAFInfoPaddingSize",
         {L"(no padding)", L"1 KB", L"2 KB", L"4 KB", L"8 KB", L"16 KB"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"Core Audio Format Decoder",
        .Decodes = decodes,
        .StreamingDecodes = {},
        .PropertyElements =
            L"Audio Quality\rChannel Mapping\rEncoder Settings\rWave Header\rRiff Chunks\rSample "
            L"Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder Settings\rContains",
        .IDTagOptions = tagOptions,
        .Options = {},
    };
    return description;
}

bool clDecoder_CAF::ReadHeader()
{
    // The data chunk begins with a 4-byte edit count, which is not audio.
    constexpr int64_t editCountSize = 4;
    if (input_.IsRemote())
        return Fail(L"Error cannot decode internet data.", "Open");
    try {
        // If the constructor throws, handler_ stays empty and its message becomes the reason of
        // the failure.
        handler_.emplace(input_);
    } catch (const std::runtime_error &error) {
        return Fail(XStr::FromUTF8(error.what()), "ScanFile");
    }
    const STCAFChunk *const data = handler_->FindChunk("data");
    if (!data || data->Size < editCountSize)
        return Fail(L"No Data Chunk Found.", "CAFScanFile");
    audioBytes_ = data->Size - editCountSize;
    // Equals the chunk's offset plus 16: 12 bytes of header and 4 of edit count. As the handler
    // limits Size to the file, the range never exceeds it.
    audioStart_ = data->End() - audioBytes_;
    stream_.Format = handler_->Format;
    // PCM is counted from its bytes, and an incomplete last frame is dropped. For other formats,
    // the count comes from the packet table or constant packets, and 0 means unknown.
    stream_.Frames = IsPCM() ? audioBytes_ / stream_.Format->nBlockAlign : handler_->Frames;
    // The average over the whole file: 1,000,000 bytes in 441,000 frames at 44,100 Hz give 800,000
    // bits per second. The divisor is at least 1 to avoid a division by zero.
    const double bitRate = 8.0 * static_cast<double>(audioBytes_) * stream_.Format->nSamplesPerSec /
                           static_cast<double>(std::max<int64_t>(stream_.Frames, 1));
    // Limited before the cast, because converting a double that does not fit into an int32_t is
    // undefined.
    stream_.BitRate = static_cast<int32_t>(std::min<double>(IsPCM() ? 8.0 * stream_.Format->nAvgBytesPerSec
                                                            : stream_.Frames ? bitRate
                                                                             : 0,
                                                            INT32_MAX));
    return true;
}

void clDecoder_CAF::ReadTags(NTag &tags, XStr &kinds)
{
    // The entries of the chunk come first, then AddTagsAround adds to them.
    tags = ReadCAFTags(handler_->InfoEntries);
    AddTagsAround(tags, kinds);
}

void clDecoder_CAF::FillProperties(NTag &properties)
{
    const bool isLossless = IsPCM() || handler_->FormatId == "alac";
    if (isLossless)
        properties.Add(L"Audio Quality", stream_.Format.GetAudioQualityName());
    properties.Add(L"Channel Mapping", FormatSpeakers(stream_.Format));
    properties.Add(L"Encoder Settings", FormatName(handler_->FormatId));
    if (stream_.Frames != 0)
        properties.Add(L"Sample Count", FormatCount(RangeFrames()));
    XStrList chunks;
    for (const STCAFChunk &chunk : handler_->Chunks)
        chunks.Add(L"'" + XStr::FromAnsi(chunk.Id) + L"' " +
                   FormatFileSize(chunk.Size, false, ignoreSettings_ ? 1 : 0));
    properties.Add(L"Riff Chunks", chunks.Join(L",  "));
    AddCommonProperties(properties, isLossless);
    // Must stay after AddCommonProperties, so that a count added there is removed too if the
    // number of frames is unknown.
    if (stream_.Frames == 0)
        properties.RemoveByName(L"Sample Count");
}

XStrList clDecoder_CAF::ListFurtherContents() const
{
    // A marker chunk starts with 8 bytes for the time code type and the number of markers, so only
    // a longer one can hold any. handler_ is checked because it is empty until a file has been
    // parsed.
    constexpr int64_t emptySize = 8;
    const STCAFChunk *const markers = handler_ ? handler_->FindChunk("mark") : nullptr;
    return markers && markers->Size > emptySize ? XStrList{L"markers"} : XStrList();
}

void clDecoder_CAF::FillAudioInfo(STQxAudioInfo &info)
{
    clDecoder::FillAudioInfo(info);
    // The size of PCM follows the selected range. For compressed audio, it is the whole data
    // chunk, since frames do not map to a fixed number of bytes.
    info.FileSize = IsPCM() ? RangeFrames() * stream_.Format->nBlockAlign : audioBytes_;
}

bool clDecoder_CAF::PrepareToDecode()
{
    // Compressed files are refused only here, so that ReadHeader still succeeds for their tags and
    // properties.
    if (!IsPCM())
        return Fail(L"Only uncompressed CAF files are supported.", "PrepareToDecodeAudio");
    if (!stream_.Format.IsSupportedSampleFormat())
        return Fail(L"Invalid bit depth value.", "PrepareToDecodeAudio");
    // A truncated file still plays up to its end, because the number of frames comes from the
    // bytes that exist.
    if (handler_->IsTruncated)
        WarnTruncated();
    return CorrectValidBits() && Seek(0);
}

bool clDecoder_CAF::Decode(STQxAudioBlock &block)
{
    // Reads up to 256 KB in whole frames: with 6 bytes per frame, 262144 / 6 = 43690 frames or
    // 262140 bytes. Near the end, only the remaining frames are read.
    const int64_t frameBytes = stream_.Format->nBlockAlign;
    const int64_t frames = std::min((256 << 10) / frameBytes, stream_.Frames - position_);
    buffer_.resize(static_cast<size_t>(frames * frameBytes));
    if (!input_.ReadAt(audioStart_ + position_ * frameBytes, buffer_.data(), buffer_.size()))
        return Fail(L"Error reading data from file.", "DecodeBlock");
    // Samples of 8 bits are signed in either byte order.
    if (const uint32_t bits = stream_.Format->wBitsPerSample; bits == 8 || !handler_->IsLittleEndian)
        SwapSampleBytes(buffer_.data(), buffer_.data(), buffer_.size(), bits);
    handler_->Layout.SortChannels(buffer_, stream_.Format.BytesPerSample());
    position_ += frames;
    // The block points into buffer_, so its data is valid only until the next call, which refills
    // the buffer.
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(buffer_.size());
    block.Last = position_ == stream_.Frames;
    return true;
}

// Does not check the frame, so the caller must keep it within the stream.
bool clDecoder_CAF::Seek(int64_t frame)
{
    position_ = frame;
    return true;
}

bool clDecoder_CAF::EditInfo(const XStr &path, const std::function<void(NTag &)> &change,
                             const std::function<bool(PendingEdit &)> &changeAfter) const
{
    return UpdateFile(path, "IDTagWriter", [&](XFile &file) {
        XMediaFile source;
        source.Attach(file.Descriptor());
        // Parsed from the descriptor of the file being edited, so that the offsets match the bytes
        // that will be replaced.
        const clCAFHandler handler(source);
        // Offsets of a damaged file may be wrong, and moving data by them could destroy audio.
        if (!handler.IsIntact)
            throw std::runtime_error("The file is damaged or incomplete. Its tags were left as they are.");
        NTag entries = handler.InfoEntries;
        change(entries);
        PendingEdit edit(file);
        // An unchanged list leaves the chunk as it is, including its padding. The tags after the
        // chunks are edited only if the chunk was not changed or was written successfully.
        edit.Commit((entries.Tags == handler.InfoEntries.Tags || WriteCAFInfoChunk(edit, handler, entries)) &&
                    changeAfter(edit));
        return true;
    });
}

bool clDecoder_CAF::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    // Both steps change "tags" before the edit starts, so that the chunk and the tags after it get
    // the same fields.
    tags.RemoveDataElements();
    UseFieldNames(tags, CommonNames::Synonyms);   // an author must not replace the file's artist
    return EditInfo(
        path, [&](NTag &entries) { ChangeCAFEntries(entries, tags, removed); },
        [&](PendingEdit &edit) { return ChangeTagsAfter(edit, tags, removed); });
}

bool clDecoder_CAF::RemoveTags(const XStr &path)
{
    // An empty list makes WriteCAFInfoChunk remove the whole chunk.
    return EditInfo(
        path, [](NTag &entries) { entries = {}; }, RemoveTagsAround);
}
