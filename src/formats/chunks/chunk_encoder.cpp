/*
 * Writes a file in three steps: BeginFile saves the chunks with an empty sound chunk last,
 * WriteAudio appends samples and counts their bytes, and FinishFile stores the count as the length
 * and saves again.
 */
#include "formats/chunks/chunk_encoder.h"

#include <iterator>

bool clChunkEncoder::BeginFile(XFile &&file)
{
    file_ = std::move(file);
    audioBytes_ = 0;
    chunks_.Chunks.push_back({.Id = layout_.MakeId(layout_.SoundChunk), .Position = 0});
    file_.IsTemporary = true;   // until the conversion is complete
    return chunks_.Save(file_) && file_.Seek(0, XFile::Where::End);
}

bool clChunkEncoder::WriteAudio(const void *data, uint32_t bytes)
{
    const auto begin = static_cast<uint64_t>(chunks_.Chunks.back().Position);
    // The bytes before the audio count too: with its contents at offset 44, four-byte sizes allow
    // 4294967251 bytes.
    if (!chunks_.MayGrowLarge && audioBytes_ + bytes > layout_.MaxLength() - begin)
        return Fail(layout_.TooLarge, "EncodeBlock");
    if (!file_.Write(data, bytes))
        return Fail(L"Error writing to file '" + file_.Path() + L"', disk full?", "EncodeBlock");
    audioBytes_ += bytes;
    return true;
}

bool clChunkEncoder::FinishFile(std::vector<Chunk> chunksAfterAudio)
{
    // Must come before the move, after which back() may be another chunk.
    chunks_.Chunks.back().Length = audioBytes_;
    std::ranges::move(chunksAfterAudio, std::back_inserter(chunks_.Chunks));
    const bool saved = chunks_.Save(file_);
    const bool closed =
        file_.Close() || Fail(L"Error writing to file '" + file_.Path() + L"', disk full?", "EndConversion");
    return saved && closed;
}
