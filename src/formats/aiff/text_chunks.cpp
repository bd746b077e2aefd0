#include "formats/aiff/text_chunks.h"

#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>

static constexpr struct {
    std::string_view Chunk;
    const wchar_t *Field;
} TextChunks[] = {{"NAME", L"Title"}, {"AUTH", L"Artist"}, {"(c) ", L"Copyright"}, {"ANNO", L"Comment"}};

static const wchar_t *FieldOf(const ChunkFile &file, const Chunk &chunk)
{
    const auto row =
        std::ranges::find_if(TextChunks, [&](const auto &row) { return file.Is(chunk, row.Chunk); });
    return row == std::end(TextChunks) ? nullptr : row->Field;
}

static bool ReadText(const ChunkFile &file, const Chunk &chunk, XStr &text)
{
    constexpr uint64_t maxLength = 1 << 20;
    XMem bytes;
    if (chunk.Length > maxLength || !file.Read(chunk, bytes))
        return false;
    text = DecodeTagText({reinterpret_cast<const char *>(bytes.data()), bytes.size()});
    return true;
}

void ReadTextChunks(const ChunkFile &file, NTag &tags)
{
    NTag found;
    for (const Chunk &chunk : file.Chunks) {
        const wchar_t *const field = FieldOf(file, chunk);
        if (XStr text; field && ReadText(file, chunk, text) && !text.IsEmpty())
            // A file can have several annotations.
            AddReadValue(found, field, found.Contains(field) ? text : SplitFieldValues(field, text));
    }
    tags.MergeMoveFrom(found, false);
}

bool ChangeTextChunks(ChunkFile &file, const NTag &tags, const XStrList &removed)
{
    for (int64_t index = std::ssize(file.Chunks); index-- > 0;) {
        const wchar_t *const field = FieldOf(file, file.Chunks[index]);
        if (!field || !(tags.Contains(field) || removed.Find(field, true)))
            continue;
        const STInternalTag *const element = tags.Find(field);
        const XStr value = element ? JoinFieldValues(*element) : XStr();
        XStr old;
        if (!ReadText(file, file.Chunks[index], old))
            return false;
        const std::string text = value.ToUTF8();
        const bool isFirst = index == file.IndexOf(file.Chunks[index].Id);
        if (text.empty() || !isFirst)
            file.Remove(index);
        else if (old != value)
            file.Replace(index, file.Make(file.Chunks[index].Id, XMem(text.begin(), text.end())));
    }
    return true;
}

void RemoveTextChunks(ChunkFile &file)
{
    for (int64_t index = std::ssize(file.Chunks); index-- > 0;)
        if (FieldOf(file, file.Chunks[index]))
            file.Remove(index);
}
