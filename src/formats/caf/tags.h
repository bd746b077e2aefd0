#pragma once

#include "formats/caf/handler.h"

// The information chunk has entries with keys of any spelling.
NTag ReadCAFTags(const NTag &entries);
void ChangeCAFEntries(NTag &entries, const NTag &tags, const XStrList &removed);

// Gives a file, whose chunks the handler has read, an information chunk with just these entries; none when
// there are none. The settings say where a new one goes and how much room it gets.
void WriteCAFInfoChunk(XFile &file, const clCAFHandler &handler, const NTag &entries);
