#include "formats/chunks/chunk_file.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace
{

// Save keeps chunks up to this length in memory and writes them together. Larger ones stay or are moved in
// the file.
constexpr uint64_t MaxLoadedBytes = 65536;
constexpr size_t LargeSizesLength = 28;

uint64_t ReadUInt16(const XMem &bytes, size_t offset)
{
    return offset + 2 <= bytes.size() ? bytes[offset] | bytes[offset + 1] << 8 : 0;
}

}   // namespace

bool ChunkFile::Save(XFile &file)
{
    PendingEdit edit(file);
    if (!Save(edit))
        return false;
    try {
        edit.Commit();
        return true;
    } catch (const std::runtime_error &error) {
        return Fail(XStr::FromUTF8(error.what()), "Save");
    }
}

bool ChunkFile::Save(PendingEdit &edit)
{
    const int64_t trailing = fileSize_ - end_;
    const int64_t size = edit.GetSize();
    if (size < 0)
        return Fail(L"Error reading File Size.", "Save");
    if (!LoadSmallChunks(edit) || !UpdateSizes())
        return false;
    const std::vector<ByteReplacement> replacements = MakeReplacements(size - trailing);
    // The offsets are those before the edit, so the last replacement comes first.
    const auto replace = [&edit](const ByteReplacement &one) {
        return edit.Replace(one.Offset, one.Length, one.Bytes);
    };
    if (!std::all_of(replacements.rbegin(), replacements.rend(), replace))
        return Fail(L"Error reading data from file.", "Save");
    UpdatePositions();
    fileSize_ = end_ + trailing;
    return true;
}

bool ChunkFile::LoadSmallChunks(const PendingEdit &edit)
{
    for (Chunk &chunk : Chunks) {
        if (chunk.Position < 0 || chunk.Length > MaxLoadedBytes || Is(chunk, layout_.SoundChunk))
            continue;
        chunk.Data.resize(chunk.Length);
        if (!edit.ReadAt(chunk.Position, chunk.Data.data(), chunk.Data.size()))
            return Fail(L"Error cannot read chunk from file.", "Save");
        chunk.Position = -1;
    }
    return true;
}

uint64_t ChunkFile::FormLength() const
{
    uint64_t length = layout_.IdBytes;
    for (const Chunk &chunk : Chunks)
        length += TotalSize(chunk);
    return length;
}

bool ChunkFile::UpdateSizes()
{
    if (FormLength() >= layout_.MaxLength() && form_ != layout_.LargeForm &&
        !(MayGrowLarge && InsertLargeSizes()))
        return Fail(L"4GB wave limit exceeded.", "Save");
    return form_ != layout_.LargeForm || WriteLargeSizes() ||
           Fail(L"Could not write proper RIFF64 header.", "Save");
}

// The chunk with the large sizes must be the first one. It takes its space from a filler before the audio, so
// that the audio need not be moved; only the chunks before that filler are.
bool ChunkFile::InsertLargeSizes()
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
        else if (Chunks[index].Length >= TotalSize(sizes))
            ResizeFiller(index, -static_cast<int64_t>(TotalSize(sizes)));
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
    constexpr size_t blockAlign = 12;   // offset in the format chunk
    const uint64_t frames = audio->Length / std::max<uint64_t>(ReadUInt16(format->Data, blockAlign), 1);
    const uint64_t sizes[] = {FormLength(), audio->Length, frames};
    std::memcpy(Chunks[index].Data.data(), sizes, sizeof sizes);
    return true;
}

// Returns the new bytes of the file, except for the contents of chunks that are not in memory. "end" is the
// end of the old chunks.
std::vector<ByteReplacement> ChunkFile::MakeReplacements(int64_t end) const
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

void ChunkFile::UpdatePositions()
{
    auto offset = static_cast<int64_t>(layout_.FormHeaderBytes());
    for (Chunk &chunk : Chunks) {
        if (chunk.Position >= 0)
            chunk.Position = offset + static_cast<int64_t>(layout_.HeaderBytes());
        offset += static_cast<int64_t>(TotalSize(chunk));
    }
    end_ = offset;
}
