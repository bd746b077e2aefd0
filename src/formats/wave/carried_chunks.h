#pragma once

#include "formats/chunks/chunk_file.h"

// Chunks that others have put into a file go with the audio when it is converted within the family: each is a
// tag element of this name and its number, with the chunk's id of four characters and its contents. Those of
// the format and of the audio mark their places, with nothing behind the id.
constexpr wchar_t CarriedChunk[] = L"_riff_";

// Sizes and free space are each file's own.
inline bool IsCarried(const ChunkFile &file, const Chunk &chunk)
{
    return !file.IsFiller(chunk) && !file.Is(chunk, "ds64") && !file.Is(chunk, "fact");
}
