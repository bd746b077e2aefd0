#pragma once

#include "formats/chunks/chunk_file.h"
#include "tags/tag.h"

// The title, the artist, the copyright and the comments that an AIFF file has in chunks of their own
// (AIFF 1.3, "Text Chunks"). New fields go into an ID3 tag, but most programs show these.

void ReadTextChunks(const ChunkFile &file, NTag &tags);   // fields that the tags have already stay
// Those that the file has follow the change; none is added.
bool ChangeTextChunks(ChunkFile &file, const NTag &tags, const XStrList &removed);
void RemoveTextChunks(ChunkFile &file);
