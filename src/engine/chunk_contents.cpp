/*
 * Decides which chunks of a Wave or AIFF file hold something worth naming, and collects those
 * names. Chunks come from two sources: raw bytes stored around the samples, which are walked
 * header by header, and tag elements that each hold one chunk. Both ways end in NameChunkContents,
 * whose table judges a chunk by its id and size. A null from there leaves the chunk out of the
 * list.
 */
#include "engine/chunk_contents.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"

#include <algorithm>

static constexpr wchar_t CarriedChunk[] = L"_riff_", OriginalTags[] = L"tags of the original file",
                         Markers[] = L"markers";

// Many encoders and editors write their name into the list of tags or the comments, and nothing else.
static bool NamesOnlySoftware(std::string_view list)
{
    // An INFO list starts with its type, the id of its first field and that field's length, so the
    // text begins at byte 12. The other prefix is a big-endian count of 1, as a COMT chunk has it.
    constexpr std::string_view start = "INFOISFT", oneComment("\0\1", 2);
    constexpr size_t header = 12;
    if (list.starts_with(oneComment) && list.ends_with("Processed by SoX"))
        return true;
    if (!list.starts_with(start) || list.size() < header)
        return false;
    const auto length = ReadLittleEndian<uint64_t>(reinterpret_cast<const uint8_t *>(&list[8]), 4);
    // True if the first field fills the list. A length of 13 gives 12 + 13 + 1 for padding = 26,
    // so a longer list has further fields.
    return header + length + length % 2 >= list.size();
}

const wchar_t *NameChunkContents(std::string_view id, std::string_view contents)
{
    constexpr struct {
        std::wstring_view Id;
        const wchar_t *Contents;
        size_t EmptySize;
    } chunks[] = {
        {L"LIST", OriginalTags, 4}, {L"id3 ", OriginalTags, 10}, {L"bext", OriginalTags, 0},
        {L"cart", L"cart data", 0}, {L"axml", L"axml data", 0},  {L"iXML", L"iXML data", 0},
        {L"cue ", Markers, 4},      {L"smpl", L"loops", 36},     {L"NAME", OriginalTags, 0},
        {L"AUTH", OriginalTags, 0}, {L"(c) ", OriginalTags, 0},  {L"ANNO", OriginalTags, 0},
        {L"COMT", OriginalTags, 2}, {L"MARK", Markers, 2},
    };
    const XStr name = XStr::FromAnsi(id);
    const auto *const chunk =
        std::ranges::find_if(chunks, [&](const auto &row) { return name.Equals(row.Id, true); });
    // EmptySize is what a chunk without entries still occupies, such as the bare type of a LIST.
    if (chunk == std::end(chunks) || contents.size() <= chunk->EmptySize || NamesOnlySoftware(contents))
        return nullptr;
    return contents.starts_with("adtl") ? Markers : chunk->Contents;   // a list of their labels
}

static void AddChunkContents(std::string_view chunks, bool isBigEndian, XStrList &contents)
{
    constexpr size_t header = 8;
    while (chunks.size() > header) {
        const auto *const sizeField = reinterpret_cast<const uint8_t *>(&chunks[4]);
        const auto size =
            isBigEndian ? ReadBigEndian<uint64_t>(sizeField, 4) : ReadLittleEndian<uint64_t>(sizeField, 4);
        if (const wchar_t *const name = NameChunkContents(chunks.substr(0, 4), chunks.substr(header, size)))
            contents.Append({name}, false);
        // Chunks are padded to even sizes: 5 bytes of contents advance by 8 + 5 + 1 = 14. The sum
        // has 64 bits so that a huge size can't wrap, and the limit ends the loop at a truncated
        // chunk.
        chunks.remove_prefix(std::min<uint64_t>(chunks.size(), header + size + size % 2));
    }
}

XStrList ListContentsAround(std::string_view start, std::string_view end)
{
    constexpr size_t fileHeader = 12;
    const bool isAIFF = start.starts_with("FORM");
    XStrList contents;
    if (start.size() > fileHeader && (isAIFF || start.starts_with("RIFF") || start.starts_with("RF64"))) {
        AddChunkContents(start.substr(fileHeader), isAIFF, contents);
        // The comparison yields 0 or 1, so at most one byte is skipped. Left in place, it would
        // shift each id and size that follows.
        AddChunkContents(end.substr(end.starts_with('\0')), isAIFF,
                         contents);   // without the audio's padding
    }
    return contents;
}

XStrList ListCarriedContents(const NTag &tags)
{
    XStrList names;
    for (const STInternalTag &element : tags.Tags) {
        const std::string_view chunk = AsText(element.Data);
        // The data is the id directly followed by the contents, without a size field. Shorter data
        // would make substr(4) throw.
        if (!element.Name.StartsWith(CarriedChunk) || chunk.size() < 4)
            continue;
        if (const wchar_t *const name = NameChunkContents(chunk.substr(0, 4), chunk.substr(4)))
            names.Append({name}, false);
    }
    return names;
}

bool HasCarriedChunks(const NTag &tags)
{
    return tags.Contains(XStr(CarriedChunk) + L"1");
}
