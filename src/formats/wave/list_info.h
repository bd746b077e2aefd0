#pragma once

#include "formats/wave/list_fields.h"
#include "tags/tag.h"

// The contents of a LIST chunk of the type INFO: texts with ids of four characters. Entries that correspond
// to no tag field get the name "WAVELIST-" followed by the id.

bool IsListInfo(const XMem &contents);   // by its type; it may be damaged
// Returns false when the list has another type or is damaged.
bool ReadListInfo(const XMem &contents, const ListNames &names, NTag &tags);
// Returns nothing if the list would be empty. Without inUTF8, only texts that need it are written in UTF-8.
XMem WriteListInfo(const NTag &tags, const ListNames &names, bool inUTF8 = false);
// Merges the tags with the old lists. Old entries keep their bytes unless their fields were edited, and new
// ones are in UTF-8 if the old ones are.
XMem EditListInfo(const std::vector<XMem> &oldLists, NTag tags, const XStrList &edited,
                  const ListNames &names);
