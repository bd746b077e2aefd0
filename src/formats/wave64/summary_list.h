#pragma once

#include "core/report.h"
#include "formats/wave/list_options.h"
#include "tags/tag.h"

// The contents of a Wave64 file's summary list: the number of entries, and texts in UTF-16 with ids of four
// characters.

bool IsWholeSummaryList(const XMem &contents);
// Returns false when no field was found. Entries with unknown ids are reported and ignored.
bool ReadSummaryList(const XMem &contents, const ListNames &names, NTag &tags, const STNStdReport &report);
// Returns one list with the tags and with those entries of the old lists that are neither replaced nor
// removed. Returns nothing if it would be empty.
XMem EditSummaryList(const std::vector<XMem> &oldLists, const NTag &tags, const XStrList &removed,
                     const ListNames &names);

// Some programs play everything after the audio as noise. So by default, the list is before it.
inline constexpr uint32_t InitialListPosition = 1;
ListOptions Wave64ListOptions();   // from the settings
