#include "formats/chunks/chunk_file.h"

#include <algorithm>

namespace
{

constexpr uint64_t LargestZeroedFiller = 65536;
constexpr uint64_t DefaultPadding = 2048, SmallestPadding = 256;

}   // namespace

Chunk ChunkFile::Make(std::string_view name, XMem contents) const
{
    const uint64_t length = contents.size();
    return {layout_.MakeId(name), length, -1, std::move(contents)};
}

// Where a filler ends stays the same. A large one need not be written for that: its contents are whatever the
// file has there.
void ChunkFile::ResizeFiller(size_t index, int64_t change)
{
    Chunk &filler = Chunks[index];
    filler.Length += change;
    if (filler.Position >= 0 && filler.Length > LargestZeroedFiller) {
        filler.Position -= change;
    } else {
        filler.Position = -1;
        filler.Data.assign(filler.Length, 0);
    }
}

void ChunkFile::InsertFiller(size_t index, const ChunkPadding &padding)
{
    if (padding.Filler.empty())
        return;
    const uint64_t bytes = padding.Bytes ? std::max(padding.Bytes, SmallestPadding) : DefaultPadding;
    Chunks.insert(Chunks.begin() + index,
                  Make(padding.Filler, XMem(layout_.Align(bytes) - layout_.HeaderBytes())));
}

void ChunkFile::Insert(size_t index, Chunk chunk, const ChunkPadding &padding)
{
    index = std::min(index, Chunks.size());
    const uint64_t needed = Span(chunk);
    if (IsFillerAt(index)) {
        if (index + 1 < Chunks.size() && Chunks[index].Length >= needed) {
            ResizeFiller(index, -static_cast<int64_t>(needed));
            Chunks.insert(Chunks.begin() + index, std::move(chunk));
            return;
        }
        if (index + 1 == Chunks.size() || !padding.Filler.empty())
            Chunks.erase(Chunks.begin() + index);
    }
    Chunks.insert(Chunks.begin() + index, std::move(chunk));
    if (index + 1 < Chunks.size())
        InsertFiller(index + 1, padding);
}

void ChunkFile::Replace(size_t index, Chunk chunk, const ChunkPadding &padding)
{
    const int64_t change = static_cast<int64_t>(Span(chunk)) - static_cast<int64_t>(Span(Chunks[index]));
    Chunks[index] = std::move(chunk);
    const size_t next = index + 1;
    if (change == 0 || (IsFillerAt(next) && change <= static_cast<int64_t>(Chunks[next].Length))) {
        if (change != 0)
            ResizeFiller(next, -change);
        return;
    }
    if (padding.Filler.empty())
        return;
    const bool usedUp = IsFillerAt(next);
    if (usedUp)
        Chunks.erase(Chunks.begin() + next);
    if (-change >= static_cast<int64_t>(layout_.HeaderBytes()) && next < Chunks.size())
        Chunks.insert(Chunks.begin() + next, Make(padding.Filler, XMem(-change - layout_.HeaderBytes())));
    else if (usedUp || IndexOf(layout_.SoundChunk) > static_cast<int64_t>(index))
        InsertFiller(next, padding);
}

void ChunkFile::Remove(size_t index, const ChunkPadding &padding)
{
    Chunk &chunk = Chunks[index];
    if (IsFillerAt(index + 1)) {
        ResizeFiller(index + 1, static_cast<int64_t>(Span(chunk)));
    } else if (!padding.Filler.empty() && index + 1 < Chunks.size()) {
        chunk.Id = layout_.MakeId(padding.Filler);
        ResizeFiller(index, 0);
        return;
    }
    Chunks.erase(Chunks.begin() + index);
}
