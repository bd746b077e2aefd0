#pragma once

#include "core/report.h"
#include "formats/wave/list_options.h"
#include "tags/tag.h"

// The contents of a Wave64 file's summary list: a count, and texts in UTF-16, each under an id of four
// characters.

// False when there is nothing in it. Texts of unknown ids are left out, and told.
bool ReadSummaryList(const XMem &contents, const ListNames &names, NTag &tags, const STNStdReport &report);
// One list with the tags, and with the entries of the old lists whose fields are neither in the tags nor
// removed, as they were. Empty when nothing goes in.
XMem EditSummaryList(const std::vector<XMem> &oldLists, const NTag &tags, const XStrList &removed,
                     const ListNames &names);

ListOptions Wave64ListOptions();   // as the settings say
