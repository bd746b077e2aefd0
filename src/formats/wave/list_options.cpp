/*
 * Reads the user's settings once, in the constructor, and applies them whenever Put changes a
 * file's chunks. Put removes, replaces or inserts the list, and asks FindPosition only for an
 * insertion. The padding settings go along with each of these changes.
 */
#include "formats/wave/list_options.h"

#include "engine/bases/module_option.h"

#include <algorithm>

ListOptions::ListOptions(const XStr &format, std::span<const std::string_view> trackIds,
                         uint32_t initialPosition)
{
    constexpr std::string_view fillers[] = {"JUNK", "PAD ", ""};
    constexpr uint64_t paddingBytes[] = {2048, 1024, 4096, 8192, 16384};
    // Replaces a stored choice outside the table by the initial one, so that the results can serve
    // as indexes: 7 for LISTPaddingSize is not below 5 and gives entry 0, which is 2048 bytes.
    const auto chosen = [&](const wchar_t *name, size_t choices, uint32_t initial = 0) {
        const size_t choice = ChosenOption((L"Tagging\\" + format + name).c_str(), initial);
        return choice < choices ? choice : initial;
    };
    TagDefault = static_cast<uint32_t>(chosen(L"TagDefault", 4));
    BeforeAudio = chosen(L"LISTPos", 2, initialPosition) == 1;
    Names.AlbumIsISRC = chosen(L"LISTAlbum", 2) == 1;
    Names.Track = trackIds[chosen(L"LISTTrack", trackIds.size())];
    Padding.Filler = fillers[chosen(L"LISTPadding", std::size(fillers))];
    Padding.Bytes = paddingBytes[chosen(L"LISTPaddingSize", std::size(paddingBytes))];
}

size_t ListOptions::FindPosition(const ChunkFile &chunks) const
{
    const int64_t format = chunks.IndexOf("fmt "), audio = chunks.IndexOf("data");
    if (!BeforeAudio || audio < 0)
        return chunks.Chunks.size();
    // With the chunks fmt, JUNK and data this returns 1, so the list goes in before the filler.
    for (int64_t index = format + 1; index < audio; ++index)
        if (chunks.IsFiller(chunks.Chunks[index]))
            return index;
    return audio;
}

void ListOptions::Put(ChunkFile &chunks, int64_t index, std::string_view name, XMem contents) const
{
    if (contents.empty()) {
        if (index >= 0)
            chunks.Remove(index, Padding);
        return;
    }
    Chunk list = chunks.Make(name, std::move(contents));
    if (index < 0)
        chunks.Insert(FindPosition(chunks), std::move(list), Padding);
    else
        chunks.Replace(index, std::move(list), Padding);
}
