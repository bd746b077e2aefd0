/*
 * Decodes AIFF and AIFC files on top of the general chunk decoder. ReadFormat parses the COMM
 * chunk and the speaker layout into common_, stored_ and speakers_, on which PrepareToDecode and
 * ConvertSamples then depend. ConvertSamples changes each block in place to the byte order and
 * channel order of the output. Tags are read from ID3 chunks, text chunks and the data around the
 * chunks, and edits go through EditFile in two steps: first the chunks, then what surrounds them.
 * Streamed input gets neither tags nor a speaker layout.
 */
#include "formats/aiff/decoder.h"

#include "audio/audio_texts.h"
#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "engine/bases/tags_around.h"
#include "engine/chunk_contents.h"
#include "formats/aiff/byte_order.h"
#include "formats/aiff/layout.h"
#include "formats/aiff/text_chunks.h"
#include "formats/chunks/id3_chunks.h"

#include <algorithm>

clDecoder_AIFF::clDecoder_AIFF() : clChunkDecoder(AIFFLayout) {}

const DecoderDescription &clDecoder_AIFF::Describe() const
{
    static constexpr FileType decodes[] = {{L".aif", L"AIFF"}, {L".aiff", L"AIFF"}, {L".aifc", L"AIFC"}};
    static constexpr const wchar_t *streams[] = {
        L"audio/aiff", L"application/aiff", L"audio/x-aiff", L"application/x-aiff",
        L"audio/aif",  L"application/aif",  L"audio/x-aif",  L"application/x-aif",
    };
    static constexpr DecoderDescription description = {
        .Description = L"Aiff Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = nullptr,
        .DefaultPropertyElements = nullptr,
        .IDTagOptions = {},
        .Options = {},
    };
    return description;
}

static bool IsAIFC(const ChunkFile &chunks)
{
    return WStrEqualNoCase(XStr::FromAnsi(chunks.FormType), L"AIFC");
}

bool clDecoder_AIFF::ReadFormat(const XMem &contents)
{
    if (contents.size() < CommonChunk::MinSize)
        return Fail(L"Error 'COMM' chunk is a bad size.", "ReadFormat");
    // The constructor reads the first 18 bytes without checking, so the size test above must come
    // first.
    common_ = CommonChunk(contents, IsAIFC(chunks_));
    stored_.SetPCM(common_.Channels, static_cast<uint32_t>(common_.SamplesPerSec), common_.Bits);
    // Integer samples may use fewer bits than their bytes hold, such as 20 bits in 3 bytes.
    if (common_.GetFormatTag() == FormatTag::PCM)
        stored_.SetValidBits(common_.Bits);
    // Set after SetPCM, because the samples may turn out to be floats or compressed. An unknown
    // compression gives 0xFFFF here and is refused only in PrepareToDecode, so the format can
    // still be read.
    stored_.SetFormatTag(common_.GetFormatTag());
    XMem layout;
    // Without a usable chunk, the layout stays empty and the channels keep their order. Only a
    // chunk that cannot be read makes the format fail.
    if (const Chunk *const chunk = chunks_.Find("CHAN");
        chunk && !streamed_ && chunk->Length <= ChannelLayout::MaxSize && !chunks_.Read(*chunk, layout))
        return false;
    speakers_ = ChannelLayout(layout, common_.Channels);
    speakers_.Describe(stored_);
    return true;
}

bool clDecoder_AIFF::PrepareToDecode()
{
    const uint16_t tag = common_.GetFormatTag();
    if (tag != FormatTag::PCM && tag != FormatTag::Float)
        return Fail(L"Error - file has compressed audio (not supported).", "PrepareToDecodeAudio");
    return clChunkDecoder::PrepareToDecode();
}

void clDecoder_AIFF::ConvertSamples(XMem &samples)
{
    const uint32_t bits = stored_->wBitsPerSample;
    // Samples of 8 bits are signed here unless the type is "raw ", and unsigned in the output.
    // Wider samples are big endian unless the type is "sowt".
    if (bits == 8 ? !common_.IsUnsigned() : !common_.IsLittleEndian())
        SwapSampleBytes(samples.data(), samples.data(), samples.size(), bits);
    // Frames are counted from the start of the block, so a block must begin with a whole frame.
    speakers_.SortChannels(samples, stored_.BytesPerSample());
}

void clDecoder_AIFF::ReadTags(NTag &tags, XStr &kinds)
{
    if (streamed_)
        return;
    const ID3Chunks id3(chunks_, "ID3 ", id3Overrides_);
    // An unreadable ID3 chunk is reported, but the other tags are still read.
    if (!id3.Read(tags))
        ReportUnreadableID3();
    if (id3.Exist())
        kinds = L"iTunes ID3";
    ReadTextChunks(chunks_, tags);
    AddTagsAround(tags, kinds);
}

void clDecoder_AIFF::FillProperties(NTag &properties)
{
    const auto add = [&](const wchar_t *name, const XStr &value) {
        if (!value.IsEmpty())
            properties.Add(name, value);
    };
    add(L"Audio Quality", stored_.GetAudioQualityName());
    if (!streamed_) {
        const XStr name = XStr::FromAnsi(common_.CompressionName);
        add(L"Encoder Settings",
            XStr::FromAnsi(common_.Compression) + (name.IsEmpty() ? L"" : L" (" + name + L")"));
    }
    add(L"Channel Mapping", FormatSpeakers(stored_));
    if (stream_.Frames >= 0)
        add(L"Sample Count", FormatCount(RangeFrames()));
    if (!streamed_)
        add(L"Riff Chunks", ListChunks());
    add(L"ID Tag", tagKinds_);
    if (!tagKinds_.IsEmpty())
        add(L"Contains", L"ID Tag [" + tagKinds_ + L"]");
    add(L"Gapless", L"Yes");
    if (!streamed_)
        add(L"Wave Header", XStr::FromAnsi(chunks_.FormType));
}

XStrList clDecoder_AIFF::ListFurtherContents() const
{
    constexpr std::string_view unread[] = {"MARK", "bext", "cart", "axml", "iXML"};
    XStrList found = clChunkDecoder::ListFurtherContents();
    for (const Chunk &chunk : chunks_.Chunks) {
        XMem contents;
        // The id is tested first, so that only listed chunks are loaded. One that cannot be read
        // is skipped.
        if (std::ranges::none_of(unread, [&](std::string_view id) { return chunks_.Is(chunk, id); }) ||
            !chunks_.Read(chunk, contents))
            continue;
        if (const wchar_t *const name = NameChunkContents(chunk.Id, AsText(contents)))
            found.Append({name}, false);
    }
    return found;
}

// Recalculates the number of frames in the COMM chunk from the length of the sound chunk. The file
// must have both chunks. Returns false if the size of a frame cannot be told from the format.
bool clDecoder_AIFF::StateLength(ChunkFile &chunks) const
{
    constexpr size_t offset = 2, size = 4;   // of the number of frames
    const int64_t index = chunks.IndexOf(layout_.FormatChunk);
    XMem contents, frames;
    if (!chunks.Read(chunks.Chunks[index], contents) || contents.size() < CommonChunk::MinSize)
        return false;
    const CommonChunk common(contents, IsAIFC(chunks));
    // Bits are rounded up to whole bytes: stereo with 20 bits has 2 * 3 = 6 bytes in a frame.
    const uint64_t frameBytes = common.Channels * ((common.Bits + 7u) / 8);
    const uint16_t tag = common.GetFormatTag();
    if (frameBytes == 0 || (tag != FormatTag::PCM && tag != FormatTag::Float))
        return false;
    // The prefix is no audio. With 8 bytes of prefix and frames of 4 bytes, a length of 4008 gives
    // 1000 frames; an incomplete last frame is not counted.
    AppendBigEndian(frames, (chunks.Find(layout_.SoundChunk)->Length - layout_.AudioPrefix) / frameBytes,
                    size);
    // Only these four bytes change. A chunk made by ToBytes could differ in more, since parsing
    // replaces some names and numbers of bits.
    std::ranges::copy(frames, contents.begin() + offset);
    chunks.Replace(index, chunks.Make(layout_.FormatChunk, contents));
    return true;
}

bool clDecoder_AIFF::RemoveTags(const XStr &path)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            ID3Chunks(chunks, "ID3 ", id3Overrides_).Remove();
            RemoveTextChunks(chunks);
            return true;
        },
        RemoveTagsAround);
}

bool clDecoder_AIFF::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            // The text chunks are changed only after the ID3 chunk succeeded; a failure of either
            // ends in the same error.
            return (ID3Chunks(chunks, "ID3 ", id3Overrides_).Change(tags, removed) &&
                    ChangeTextChunks(chunks, tags, removed)) ||
                   Fail(L"Error writing the tags.", "IDTagWriter");
        },
        [&](PendingEdit &edit) { return ChangeTagsAfter(edit, tags, removed); });
}
