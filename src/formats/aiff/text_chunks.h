#pragma once

#include "formats/chunks/chunk_file.h"
#include "tags/tag.h"

// An AIFF file may have chunks for title, artist, copyright and comments (AIFF 1.3). New
// fields are written to an ID3 chunk, but most programs show these, so both must agree.

void ReadTextChunks(const ChunkFile &file,
                    NTag &tags);   // does not replace fields that the tags already have
// Updates or removes existing text chunks. Adds none.
bool ChangeTextChunks(ChunkFile &file, const NTag &tags, const XStrList &removed);
void RemoveTextChunks(ChunkFile &file);
