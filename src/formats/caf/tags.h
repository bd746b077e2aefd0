#pragma once

#include "formats/caf/handler.h"
#include "tags/pending_edit.h"

// Convert between tags and the entries of the information chunk, whose keys programs spell differently.
NTag ReadCAFTags(const NTag &entries);
void ChangeCAFEntries(NTag &entries, const NTag &tags, const XStrList &removed);

// Replaces the information chunk of a file by one with these entries, or removes it if there are none. The
// handler must have read this file. The settings determine the position and the padding of a new chunk.
[[nodiscard]] bool WriteCAFInfoChunk(PendingEdit &edit, const clCAFHandler &handler, const NTag &entries);
