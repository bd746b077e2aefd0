/*
 * Finds the format, audio and tag of a DSF or DSDIFF file by walking its chunks, without reading
 * the audio itself. ReadDSDLayout makes a LayoutReader for one call: Read tells the two formats
 * apart, then ReadDSF or ReadDSDIFF lets NextChunk step from header to header and stores what it
 * finds in layout_. The byte order and the meaning of chunk sizes depend on layout_.IsDSF, so it
 * must be set before the first chunk is read. CountSamples comes last and limits the stated sizes
 * to what the file holds.
 */
#include "formats/dsd/layout.h"

#include "core/byte_order.h"
#include "tags/id3/frames.h"

#include <algorithm>
#include <stdexcept>

namespace
{

#pragma pack(push, 1)
// ReadRecord copies file bytes straight into these two structs, so the order and width of their
// fields are those of the file, and the little-endian numbers need a little-endian processor.
struct DSFHeader {
    uint64_t FileSize;
    uint64_t TagStart;
};
struct DSFFormat {
    uint32_t Version;
    uint32_t Format;
    uint32_t ChannelType;
    uint32_t Channels;
    uint32_t SampleRate;
    uint32_t BitsPerSample;
    uint64_t Samples;
    uint32_t BlockSize;
    uint32_t Reserved;
};
#pragma pack(pop)
static_assert(sizeof(DSFHeader) == 16 && sizeof(DSFFormat) == 40);

struct Chunk {
    std::string Id;
    int64_t Start;   // of the contents
    int64_t Size;

    int64_t End() const { return Start + Size; }
};

class LayoutReader
{
public:
    explicit LayoutReader(XMediaFile &file) : file_(file), fileSize_(file.GetSize()) {}

    DSDLayout Read()
    {
        const int64_t leadingTag = TagSizeAt(0);
        layout_.IsDSF = ReadId(leadingTag) == "DSD ";
        if (layout_.IsDSF)
            ReadDSF(leadingTag);
        else if (fileSize_ < 16)
            throw std::runtime_error("Error reading Format Chunk");
        else if (ReadId(0) == "FRM8" && ReadId(12) == "DSD ")
            ReadDSDIFF();
        else
            throw std::runtime_error("Error Format Chunk Invalid");
        if (!layout_.DataStart)
            throw std::runtime_error("Cannot find DSD data chunk");
        if (layout_.Channels < 1 || layout_.Channels > 32)
            throw std::runtime_error("Error invalid DSD channel count");
        constexpr uint32_t minRate = 8 * 44100, maxRate = 2048 * 48000;
        // The range is 352800 to 98304000. DSDToPCM divides the rate by eight, which leaves at
        // least 44100.
        if (layout_.SampleRate < minRate || layout_.SampleRate > maxRate)
            throw std::runtime_error("Error invalid DSD sample rate");
        CountSamples();
        return std::move(layout_);
    }

private:
    template <class Record>
    Record ReadRecord(int64_t at) const
    {
        Record record;
        if (!file_.ReadAt(at, &record, sizeof record))
            throw std::runtime_error("Error reading Riff Chunk");
        return record;
    }
    std::string ReadId(int64_t at) const
    {
        char id[4] = {};
        file_.ReadAt(at, id, sizeof id);
        return {id, sizeof id};
    }
    uint32_t ReadNumber(int64_t at, size_t bytes) const
    {
        uint8_t number[4] = {};
        file_.ReadAt(at, number, bytes);
        return ReadBigEndian(number, bytes);
    }

    // Returns the size of the ID3v2 tag at this offset, or 0 if there is none.
    int64_t TagSizeAt(int64_t at) const
    {
        uint8_t header[10];
        if (at < 0 || !file_.ReadAt(at, header, sizeof header))
            return 0;
        const auto size = static_cast<int64_t>(id3parser::tagSize(header));
        // A tag that would run past the end of the file counts as none. ReadDSF uses this to
        // notice a tag that was cut off.
        return size <= fileSize_ - at ? size : 0;
    }

    // Returns the chunk at the offset "at", and moves the offset to the next one. Returns nothing at the end.
    // The limit for the number of chunks prevents a crafted file from exhausting the memory.
    std::optional<Chunk> NextChunk(int64_t &at, int64_t end)
    {
        constexpr int64_t headerSize = 12;
        constexpr size_t maxChunks = 1000;
        uint8_t header[headerSize];
        if (end - at < headerSize || layout_.Chunks.size() >= maxChunks ||
            !file_.ReadAt(at, header, sizeof header))
            return std::nullopt;
        const auto stated =
            layout_.IsDSF ? ReadLittleEndian<uint64_t>(header + 4) : ReadBigEndian<uint64_t>(header + 4);
        // The limit keeps later sums such as Start + Size from overflowing when a file states an
        // absurd size.
        auto size = static_cast<int64_t>(std::min<uint64_t>(stated, INT64_MAX / 4));
        layout_.Chunks.emplace_back(XStr::FromAnsi({reinterpret_cast<char *>(header), 4}), size);
        if (layout_.IsDSF)   // DSF includes the header in the size
            size = std::max(size - headerSize, int64_t{0});
        Chunk chunk = {{header, header + 4}, at + headerSize, size};
        // An odd size is followed by a pad byte that it does not count: contents of 5 bytes at 100
        // end at 105, and the next chunk is at 106.
        at = chunk.End() + size % 2;
        return chunk;
    }

    void ReadDSF(int64_t leadingTag)
    {
        layout_.HeaderStart = leadingTag;
        if (leadingTag) {
            layout_.TagStart = 0;
            layout_.Chunks.emplace_back(L"ID3 ", leadingTag);
        }
        int64_t at = leadingTag;
        DSFHeader header = {};
        // Ends at the audio, so the format chunk has to come before it. Chunks behind the audio
        // are not visited; a tag there is found by the offset in the header.
        while (!layout_.DataStart) {
            const auto chunk = NextChunk(at, fileSize_);
            if (!chunk)
                return;
            if (chunk->Id == "DSD ")
                header = ReadRecord<DSFHeader>(chunk->Start);
            else if (chunk->Id == "fmt ")
                TakeFormat(ReadRecord<DSFFormat>(chunk->Start));
            else if (chunk->Id == "data")
                TakeAudio(*chunk);
        }
        if (!hasFormat_)
            throw std::runtime_error("Error DSF format chunk missing");
        const auto tagStart = static_cast<int64_t>(header.TagStart);
        const int64_t tagSize = TagSizeAt(tagStart);
        // The tag counts as cut off when the header names an offset without a complete tag and
        // states more bytes than the file has, such as an offset of 1000 and a size of 1200 in a
        // file of 900 bytes.
        isTagTruncated_ = tagStart > 0 && !tagSize && header.FileSize > static_cast<uint64_t>(fileSize_);
        if (leadingTag || !(tagSize || isTagTruncated_) || tagStart < layout_.DataStart)
            return;
        layout_.TagStart = tagStart;
        // Keeps the tag from being played as audio if the size of the data chunk reaches into it.
        layout_.DataSize = std::min(layout_.DataSize, tagStart - layout_.DataStart);
        layout_.Chunks.emplace_back(L"ID3 ", tagSize);
    }

    void TakeFormat(const DSFFormat &format)
    {
        constexpr uint32_t maxBlockSize = 16384;
        if (format.Format != 0)
            throw std::runtime_error("Error Only format id: 0 (raw) supported");
        if (format.BitsPerSample != 1)
            throw std::runtime_error("Error Only 1 bits per sample supported");
        // CountSamples and DSDReader divide by this size, so it can't be 0, and the buffer of
        // DSDReader grows with it.
        if (format.BlockSize == 0 || format.BlockSize % 2 != 0 || format.BlockSize > maxBlockSize)
            throw std::runtime_error("Error invalid DSF block size");
        layout_.SampleRate = format.SampleRate;
        layout_.Channels = format.Channels;
        layout_.BlockSize = format.BlockSize;
        layout_.Samples = static_cast<int64_t>(std::min<uint64_t>(format.Samples, INT64_MAX / 4));
        // The defaults of DSDLayout would pass the checks in Read, so a missing format chunk has
        // to be noticed separately.
        hasFormat_ = true;
    }

    void ReadDSDIFF()
    {
        int64_t at = 0;
        const auto form = NextChunk(at, fileSize_);
        if (!form)
            return;
        // Skips the four bytes of the form type. Taking the later end also keeps the audio of a
        // cut off file, since ReadChunks drops chunks that end behind the limit.
        ReadChunks(form->Start + 4,
                   std::max(form->End(), fileSize_));   // some programs append the tag behind
        // A missing pad byte loses nothing, but more could have been the tag.
        isTagTruncated_ |= form->End() > fileSize_ + 1;
    }

    // Calls itself for chunks that contain other chunks.
    void ReadChunks(int64_t at, int64_t end)
    {
        // Stops at a chunk that claims to reach beyond its container. The nesting can't grow
        // without bound, because each level uses up one of the chunks that NextChunk allows.
        for (auto chunk = NextChunk(at, end); chunk && chunk->End() <= end; chunk = NextChunk(at, end)) {
            if (chunk->Id == "PROP")
                ReadChunks(chunk->Start + 4, chunk->End());
            else if (chunk->Id == "DIIN")
                ReadChunks(chunk->Start, chunk->End());
            else
                ReadChunk(*chunk);
        }
    }

    void ReadChunk(const Chunk &chunk)
    {
        if (chunk.Id == "FS  ")
            layout_.SampleRate = ReadNumber(chunk.Start, 4);
        else if (chunk.Id == "CHNL")
            layout_.Channels = ReadNumber(chunk.Start, 2);
        else if (chunk.Id == "CMPR" && ReadId(chunk.Start) != "DSD ")
            throw std::runtime_error("DSD is not uncompressed, cannot decode");
        else if (chunk.Id == "DSD " && !layout_.DataStart)
            TakeAudio(chunk);
        else if (chunk.Id == "ID3 " && !layout_.TagStart)
            layout_.TagStart = chunk.Start;
        else if (chunk.Id == "DITI")
            layout_.Title = ReadText(chunk);
        else if (chunk.Id == "DIAR")
            layout_.Artist = ReadText(chunk);
    }

    // Returns the text of a chunk, which follows its length.
    std::string ReadText(const Chunk &chunk) const
    {
        constexpr int64_t lengthBytes = 4, maxLength = 1 << 20;
        // The stated length can't reach beyond the chunk: with 10 bytes of contents and a length
        // of 50, 6 bytes are read. A chunk of less than four bytes gives a negative number, which
        // becomes 0.
        const int64_t length =
            std::min<int64_t>(ReadNumber(chunk.Start, lengthBytes), chunk.Size - lengthBytes);
        std::string text(static_cast<size_t>(std::clamp<int64_t>(length, 0, maxLength)), 0);
        return file_.ReadAt(chunk.Start + lengthBytes, text.data(), text.size()) ? text : std::string();
    }

    void TakeAudio(const Chunk &chunk)
    {
        layout_.DataStart = chunk.Start;
        layout_.DataSize = chunk.Size;
    }

    void CountSamples()
    {
        const int64_t inFile = std::min(layout_.DataSize, fileSize_ - layout_.DataStart);
        layout_.IsTruncated = inFile < layout_.DataSize || isTagTruncated_;
        layout_.DataSize = inFile;
        const int64_t group = int64_t{layout_.BlockSize} * layout_.Channels;
        // A group is one block of each channel. DSF rounds up, because DSDReader fills an
        // incomplete last block with silence: 10000 bytes in groups of 8192 are 2 groups, or 65536
        // samples with blocks of 4096. DSDIFF drops an incomplete group.
        const int64_t groups = layout_.IsDSF ? (inFile + group - 1) / group : inFile / group;
        const int64_t maxSamples = groups * layout_.BlockSize * 8;
        // ReadDSDIFF sets no count, so all samples in the data are used there.
        layout_.Samples = layout_.Samples ? std::min(layout_.Samples, maxSamples) : maxSamples;
    }

    XMediaFile &file_;
    const int64_t fileSize_;
    DSDLayout layout_;
    bool hasFormat_ = false;
    bool isTagTruncated_ = false;
};

}   // namespace

DSDLayout ReadDSDLayout(XMediaFile &file)
{
    return LayoutReader(file).Read();
}
