#include "formats/chunks/chunk_file.h"

#include <algorithm>
#include <cstring>

namespace
{

// Smaller chunks are written anew together with their neighbours, larger ones stay or move in the file.
constexpr uint64_t MostHeldBytes = 65536;
constexpr size_t LargeSizesLength = 28;

uint64_t ReadUInt16(const XMem &bytes, size_t offset)
{
    return offset + 2 <= bytes.size() ? bytes[offset] | bytes[offset + 1] << 8 : 0;
}

}   // namespace

bool ChunkFile::Save(XFile &file)
{
    const int64_t trailing = fileSize_ - end_;
    const int64_t size = file.GetSize();
    if (size < 0)
        return Fail(L"Error reading File Size.", "Save");
    if (!HoldSmallChunks(file) || !FitSizes())
        return false;
    if (!ReplaceBytes(file, Render(size - trailing)))
        return Fail(L"Error writing to file, disk full?", "Save");
    LocateChunks();
    fileSize_ = end_ + trailing;
    return true;
}

bool ChunkFile::HoldSmallChunks(XFile &file)
{
    for (Chunk &chunk : Chunks) {
        if (chunk.Position < 0 || chunk.Length > MostHeldBytes || Is(chunk, layout_.SoundChunk))
            continue;
        chunk.Data.resize(chunk.Length);
        if (!file.ReadAt(chunk.Position, chunk.Data.data(), chunk.Data.size()))
            return Fail(L"Error cannot read chunk from file.", "Save");
        chunk.Position = -1;
    }
    return true;
}

uint64_t ChunkFile::FormLength() const
{
    uint64_t length = layout_.IdBytes;
    for (const Chunk &chunk : Chunks)
        length += Span(chunk);
    return length;
}

bool ChunkFile::FitSizes()
{
    if (FormLength() >= layout_.LargestLength() && form_ != layout_.LargeForm &&
        !(MayGrowLarge && MakeRoomForLargeSizes()))
        return Fail(L"4GB wave limit exceeded.", "Save");
    return form_ != layout_.LargeForm || WriteLargeSizes() ||
           Fail(L"Could not write proper RIFF64 header.", "Save");
}

// The chunk with the large sizes must be the first. The chunks before the filler that gives it the room move
// back by as much, so that the audio stays where it is.
bool ChunkFile::MakeRoomForLargeSizes()
{
    if (layout_.LargeForm.empty())
        return false;
    const Chunk sizes = Make(layout_.LargeSizesChunk, XMem(LargeSizesLength));
    const int64_t audio = IndexOf(layout_.SoundChunk);
    for (int64_t index = 0; index < audio; ++index) {
        if (!IsFillerAt(index))
            continue;
        if (Chunks[index].Length == sizes.Length)
            Chunks.erase(Chunks.begin() + index);
        else if (Chunks[index].Length >= Span(sizes))
            ResizeFiller(index, -static_cast<int64_t>(Span(sizes)));
        else
            continue;
        Chunks.insert(Chunks.begin(), sizes);
        form_ = layout_.LargeForm;
        return true;
    }
    return false;
}

bool ChunkFile::WriteLargeSizes()
{
    const int64_t index = IndexOf(layout_.LargeSizesChunk);
    const Chunk *audio = Find(layout_.SoundChunk), *format = Find(layout_.FormatChunk);
    if (index < 0 || Chunks[index].Data.size() < LargeSizesLength || !audio || !format)
        return false;
    constexpr size_t blockAlign = 12;   // its place in the format record
    const uint64_t frames = audio->Length / std::max<uint64_t>(ReadUInt16(format->Data, blockAlign), 1);
    const uint64_t sizes[] = {FormLength(), audio->Length, frames};
    std::memcpy(Chunks[index].Data.data(), sizes, sizeof sizes);
    return true;
}

// All but the contents of the chunks that stay in the file.
std::vector<ByteReplacement> ChunkFile::Render(int64_t end) const
{
    std::vector<ByteReplacement> runs(1);
    layout_.AppendHeader(runs[0].Bytes, form_, FormLength());
    runs[0].Bytes.insert(runs[0].Bytes.end(), FormType.begin(), FormType.end());
    for (const Chunk &chunk : Chunks) {
        layout_.AppendHeader(runs.back().Bytes, chunk.Id, chunk.Length);
        if (chunk.Position >= 0) {
            runs.back().Length = chunk.Position - runs.back().Offset;
            runs.push_back({chunk.Position + static_cast<int64_t>(chunk.Length), 0, {}});
        } else {
            runs.back().Bytes.insert(runs.back().Bytes.end(), chunk.Data.begin(), chunk.Data.end());
        }
        runs.back().Bytes.resize(runs.back().Bytes.size() + layout_.Align(chunk.Length) - chunk.Length);
    }
    runs.back().Length = end - runs.back().Offset;
    return runs;
}

void ChunkFile::LocateChunks()
{
    auto at = static_cast<int64_t>(layout_.FormHeaderBytes());
    for (Chunk &chunk : Chunks) {
        if (chunk.Position >= 0)
            chunk.Position = at + static_cast<int64_t>(layout_.HeaderBytes());
        at += static_cast<int64_t>(Span(chunk));
    }
    end_ = at;
}
