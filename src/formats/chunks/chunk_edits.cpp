/*
 * Edits the chunk list so that filler absorbs changes before the audio, which can then keep its
 * offset. Insert, Replace and Remove look for a neighbouring filler to resize. Where that fails
 * and the sound chunk comes later, they make a new filler if ChunkPadding names one; otherwise
 * what follows shifts.
 */
#include "formats/chunks/chunk_file.h"

#include <algorithm>

namespace
{

constexpr uint64_t MaxFillerLength = 1 << 20;
constexpr uint64_t DefaultPadding = 2048, MinPadding = 256;

}   // namespace

Chunk ChunkFile::Make(std::string_view name, XMem contents) const
{
    const uint64_t length = contents.size();
    return {layout_.MakeId(name), length, -1, std::move(contents)};
}

// Larger fillers are not used, since Save would have to write all of their contents.
bool ChunkFile::IsFillerAt(size_t index) const
{
    return index < Chunks.size() && IsFiller(Chunks[index]) && Chunks[index].Length <= MaxFillerLength;
}

// The new contents are zeros held in memory, hence Position -1. A negative change must not exceed
// the length, which is unsigned and would wrap.
void ChunkFile::ResizeFiller(size_t index, int64_t change)
{
    Chunk &filler = Chunks[index];
    filler.Length += change;
    filler.Position = -1;
    filler.Data.assign(filler.Length, 0);
}

void ChunkFile::InsertFiller(size_t index, const ChunkPadding &padding)
{
    const uint64_t bytes = padding.Bytes ? std::max(padding.Bytes, MinPadding) : DefaultPadding;
    if (!padding.Filler.empty())
        Chunks.insert(Chunks.begin() + index,
                      Make(padding.Filler, XMem(layout_.Align(bytes) - layout_.HeaderBytes())));
}

bool ChunkFile::AudioFollows(size_t index) const
{
    return IndexOf(layout_.SoundChunk) > static_cast<int64_t>(index);
}

void ChunkFile::Insert(size_t index, Chunk chunk, const ChunkPadding &padding)
{
    index = std::min(index, Chunks.size());
    const uint64_t needed = TotalSize(chunk);
    if (IsFillerAt(index)) {
        // The filler keeps its own header, so its contents alone must hold the whole new chunk:
        // 2040 bytes less a total of 108 leave 1932.
        if (index + 1 < Chunks.size() && Chunks[index].Length >= needed) {
            ResizeFiller(index, -static_cast<int64_t>(needed));
            Chunks.insert(Chunks.begin() + index, std::move(chunk));
            return;
        }
        if (index + 1 == Chunks.size() || !padding.Filler.empty())
            Chunks.erase(Chunks.begin() + index);
    }
    Chunks.insert(Chunks.begin() + index, std::move(chunk));
    if (AudioFollows(index))
        InsertFiller(index + 1, padding);
}

void ChunkFile::Replace(size_t index, Chunk chunk, const ChunkPadding &padding)
{
    const int64_t change =
        static_cast<int64_t>(TotalSize(chunk)) - static_cast<int64_t>(TotalSize(Chunks[index]));
    const size_t next = index + 1;
    Chunks[index] = std::move(chunk);
    if (change == 0)
        return;
    if (IsFillerAt(next)) {
        // Also true when the chunk shrinks: the negative change then enlarges the filler.
        if (change <= static_cast<int64_t>(Chunks[next].Length)) {
            ResizeFiller(next, -change);
            return;
        }
        if (!padding.Filler.empty())
            Chunks.erase(Chunks.begin() + next);
    }
    if (!AudioFollows(index))
        return;
    // The gap must also hold the filler's header. With 8 header bytes, shrinking by 20 leaves 12
    // for contents; shrinking by 4 gives -4, so a filler of the usual size goes in and the audio
    // moves.
    const int64_t freed = -change - static_cast<int64_t>(layout_.HeaderBytes());
    if (freed >= 0 && !padding.Filler.empty())
        Chunks.insert(Chunks.begin() + next, Make(padding.Filler, XMem(freed)));
    else
        InsertFiller(next, padding);
}

void ChunkFile::Remove(size_t index, const ChunkPadding &padding)
{
    Chunk &chunk = Chunks[index];
    if (IsFillerAt(index + 1)) {
        ResizeFiller(index + 1, static_cast<int64_t>(TotalSize(chunk)));
    } else if (!padding.Filler.empty() && AudioFollows(index)) {
        // Turned into a filler in place, the chunk keeps its total size, so nothing after it
        // moves.
        chunk.Id = layout_.MakeId(padding.Filler);
        ResizeFiller(index, 0);
        return;
    }
    Chunks.erase(Chunks.begin() + index);
}
