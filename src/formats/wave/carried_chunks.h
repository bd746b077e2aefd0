#pragma once

#include "formats/chunks/chunk_file.h"

// Conversions between Wave and Wave64 keep the chunks of other programs. The decoder passes each on as a tag
// element with this name and a number; its data are the four characters of the chunk's id and its contents.
// The format and the sound chunk are passed on without contents, to mark their positions.
constexpr wchar_t CarriedChunk[] = L"_riff_";

// Chunks that hold sizes or padding are valid only for their own file.
inline bool IsCarried(const ChunkFile &file, const Chunk &chunk)
{
    return !file.IsFiller(chunk) && !file.Is(chunk, "ds64") && !file.Is(chunk, "fact");
}
