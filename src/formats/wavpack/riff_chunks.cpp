/*
 * Converts the RIFF chunks of a WavPack file to numbered tag elements and back. Reading walks the
 * header up to "data" and then the trailer, with an empty "data" element between them if there is
 * a trailer. Writing splits the elements at this marker again, so their order alone decides which
 * side of the audio a chunk goes to. The new header has empty size fields until SetRiffSizes fills
 * them.
 */
#include "formats/wavpack/riff_chunks.h"

#include "core/text/number_format.h"

#include <algorithm>
#include <cstring>

namespace
{

// A chunk starts with four bytes of name and four of size; the file starts with "RIFF", a size and
// "WAVE".
constexpr size_t ChunkHeader = 8, FormHeader = 12;
constexpr std::string_view FormatName = "fmt ", DataName = "data";

std::span<const uint8_t> BytesOf(std::string_view text)
{
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}

bool Begins(std::span<const uint8_t> bytes, std::string_view name)
{
    return bytes.size() >= name.size() && std::memcmp(bytes.data(), name.data(), name.size()) == 0;
}

void Append(XMem &to, const auto &bytes)
{
    to.insert(to.end(), std::begin(bytes), std::end(bytes));
}

void SetNumber(uint8_t *to, uint64_t number)
{
    // RIFF sizes have 32 bits, so larger numbers are capped: 5000000000 is written as 4294967295.
    const auto written = static_cast<uint32_t>(std::min<uint64_t>(number, UINT32_MAX));
    std::memcpy(to, &written, sizeof written);
}

void AppendChunk(XMem &to, std::span<const uint8_t> name, std::span<const uint8_t> contents)
{
    Append(to, name);
    to.resize(to.size() + 4);
    SetNumber(&to[to.size() - 4], contents.size());
    Append(to, contents);
    // Chunks begin at even positions. Five bytes of contents take 8 + 5 + 1 = 14 bytes, while the
    // size field says 5.
    to.resize(to.size() + contents.size() % 2);
}

// Returns the elements before "data", or those after it.
std::vector<std::span<const uint8_t>> FindElements(const NTag &tags, bool afterData)
{
    // The results point into the tags, which must outlive them. For "fmt ", "LIST", "data", "id3 "
    // the first two come before the data and the last one after it.
    std::vector<std::span<const uint8_t>> found;
    bool isAfterData = false;
    for (int number = 1;; ++number) {
        const STInternalTag *element = tags.Find(L"_riff_" + XStr::FromInt64(number));
        // The first gap in the numbers ends the search, so elements must be numbered without gaps
        // from 1. One too short for a name ends it as well.
        if (!element || element->Data.size() < 4)
            return found;
        if (Begins(element->Data, DataName))
            isAfterData = true;
        else if (isAfterData == afterData)
            found.push_back(element->Data);
    }
}

}   // namespace

void RiffChunks::Read(std::span<const uint8_t> header, std::span<const uint8_t> trailer, int numberStyle)
{
    if (header.size() < FormHeader + ChunkHeader || !Begins(header, "RIFF") ||
        !Begins(header.subspan(ChunkHeader), "WAVE"))
        return;
    ReadChunks(header.subspan(FormHeader), false, numberStyle);
    if (trailer.empty())
        return;
    // Marks the place of the audio, so that FindElements assigns the chunks that follow to the
    // trailer.
    Add(BytesOf(DataName), {});
    ReadChunks(trailer, true, numberStyle);
}

void RiffChunks::ReadChunks(std::span<const uint8_t> bytes, bool isTrailer, int numberStyle)
{
    while (bytes.size() >= ChunkHeader) {
        const auto name = bytes.first(4);
        uint32_t size;
        std::memcpy(&size, &bytes[4], sizeof size);
        Summary += Summary.IsEmpty() ? L"'" : L",  '";
        Summary += XStr::FromAnsi(std::string(name.begin(), name.end())) + L"' " +
                   FormatFileSize(size, false, numberStyle);
        // In the header, the audio itself would follow here, so the walk ends. The size is already
        // in the summary.
        if (!isTrailer && Begins(name, DataName))
            return;
        bytes = bytes.subspan(ChunkHeader);
        // A chunk that is cut off appears in the summary but does not become an element.
        if (size > bytes.size()) {
            IsTruncated = true;
            return;
        }
        const auto contents = bytes.first(size);
        const bool isFormat = !isTrailer && Begins(name, FormatName);
        if (isFormat)
            Format.SetSized(contents.data(), contents.size());
        // "fmt " is stored by name only, because MakeRiffHeader fills in the format of the new
        // file.
        Add(name, isFormat ? contents.first(0) : contents);
        bytes = bytes.subspan(std::min(size_t{size} + size % 2, bytes.size()));   // padding may be missing
    }
}

void RiffChunks::Add(std::span<const uint8_t> name, std::span<const uint8_t> contents)
{
    XMem bytes(name.begin(), name.end());
    Append(bytes, contents);
    Elements.AddData(L"_riff_" + XStr::FromInt64(++number_), std::move(bytes));
}

XMem MakeRiffHeader(const NTag &tags, const XWaveFormat &format)
{
    constexpr size_t plainRecord = 16;
    XMem record = format.ToBytes();
    // A format that is not extensible needs only its first 16 bytes, without the field for the
    // size of extra data.
    record.resize(format.IsExtensible() ? record.size() : plainRecord);
    // The length is given explicitly, since the text contains zero bytes that would otherwise end
    // it.
    constexpr std::string_view form("RIFF\0\0\0\0WAVE", FormHeader);
    XMem header(form.begin(), form.end());
    bool hasFormat = false;
    for (const auto element : FindElements(tags, false)) {
        const bool isFormat = Begins(element, FormatName);
        // The new format takes the place of the old one, which keeps the order of the chunks.
        // Other elements without contents are dropped.
        if (isFormat || element.size() > 4)
            AppendChunk(header, element.first(4), isFormat ? record : element.subspan(4));
        hasFormat = hasFormat || isFormat;
    }
    // The format has to precede the audio, so it is added last before "data" if the tags don't
    // place it.
    if (!hasFormat)
        AppendChunk(header, BytesOf(FormatName), record);
    // This must stay the last chunk: SetRiffSizes expects the size of the audio in the final four
    // bytes.
    AppendChunk(header, BytesOf(DataName), {});
    return header;
}

XMem MakeRiffTrailer(const NTag &tags)
{
    XMem trailer;
    for (const auto element : FindElements(tags, true))
        if (element.size() > 4)
            AppendChunk(trailer, element.first(4), element.subspan(4));
    return trailer;
}

void SetRiffSizes(std::span<uint8_t> header, uint64_t audioBytes, uint64_t trailerBytes)
{
    if (header.empty())
        return;
    // The RIFF size leaves out its own 8 bytes. A header of 44 bytes, 1000 bytes of audio and a
    // trailer of 26 give 36 + 1000 + 26 = 1062.
    SetNumber(&header[4], header.size() - ChunkHeader + audioBytes + audioBytes % 2 + trailerBytes);
    SetNumber(&header[header.size() - 4], audioBytes);
}
