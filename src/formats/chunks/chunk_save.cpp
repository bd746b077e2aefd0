#include "formats/chunks/chunk_file.h"

#include "tags/replace_bytes.h"

#include <algorithm>
#include <cstring>

namespace
{

// Smaller chunks are written anew together with their neighbours, larger ones stay or move in the file.
constexpr uint64_t MostHeldBytes = 65536;
constexpr int64_t MostCopiedBytes = 1 << 30;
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
    std::vector<Run> runs = Render(size - trailing);
    if (!Write(file, runs))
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

std::vector<ChunkFile::Run> ChunkFile::Render(int64_t end) const
{
    std::vector<Run> runs(1);
    layout_.AppendHeader(runs[0].Bytes, form_, FormLength());
    runs[0].Bytes.insert(runs[0].Bytes.end(), FormType.begin(), FormType.end());
    for (const Chunk &chunk : Chunks) {
        layout_.AppendHeader(runs.back().Bytes, chunk.Id, chunk.Length);
        if (chunk.Position >= 0) {
            runs.back().End = chunk.Position;
            runs.push_back({chunk.Position + static_cast<int64_t>(chunk.Length)});
        } else {
            runs.back().Bytes.insert(runs.back().Bytes.end(), chunk.Data.begin(), chunk.Data.end());
        }
        runs.back().Bytes.resize(runs.back().Bytes.size() + layout_.Align(chunk.Length) - chunk.Length);
    }
    runs.back().End = end;
    return runs;
}

// From the last run to the first, so that the places of the others hold until their turn comes, and the
// form's header is the last thing to change.
bool ChunkFile::Write(XFile &file, std::vector<Run> &runs) const
{
    // A crash must not come between two runs. In a file too large to copy for a tag it can leave the form's
    // old length; the audio is safe there, too.
    if (!file.IsTemporary && file.HasPath() && file.GetSize() <= MostCopiedBytes) {
        std::vector<ByteReplacement> changed;
        for (const Run &run : runs) {
            XMem old(run.End - run.Begin);
            if (!file.ReadAt(run.Begin, old.data(), old.size()))
                return false;
            if (old != run.Bytes)
                changed.push_back({run.Begin, std::ssize(old), run.Bytes});
        }
        if (changed.size() > 1)
            return ReplaceInNewFile(file, changed);
    }
    int64_t size = file.GetSize(), firstMoved = INT64_MAX;
    for (const Run &run : runs) {
        const int64_t growth = std::ssize(run.Bytes) - (run.End - run.Begin);
        size += growth;
        if (growth != 0)
            firstMoved = std::min(firstMoved, run.Begin);
    }
    if (firstMoved < size && !file.Reserve(size, firstMoved))
        return false;
    const auto replace = [&](Run &run) {
        XMem old(run.End - run.Begin);
        if (!file.ReadAt(run.Begin, old.data(), old.size()) ||
            !ReplaceBytes(file, run.Begin, std::ssize(old), run.Bytes))
            return false;
        run.End = run.Begin + std::ssize(run.Bytes);
        run.Bytes = std::move(old);   // what brings the old state back
        return true;
    };
    for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
        if (replace(*run))
            continue;
        while (run != runs.rbegin())
            replace(*--run);
        return false;
    }
    return true;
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
