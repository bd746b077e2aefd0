#pragma once

#include "formats/wave/list_fields.h"
#include "tags/tag.h"

// The contents of a LIST chunk of the type INFO: texts, each under an id of four characters. What has no
// field of its own is called "WAVELIST-" and its id.

bool ReadListInfo(const XMem &contents, const ListNames &names, NTag &tags);   // false: not INFO, or damaged
XMem WriteListInfo(const NTag &tags, const ListNames &names);                  // empty when nothing goes in
// The same in the place of old lists, whose entries keep their bytes unless their field was edited.
XMem EditListInfo(const std::vector<XMem> &oldLists, NTag tags, const XStrList &edited,
                  const ListNames &names);
