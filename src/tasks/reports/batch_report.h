#pragma once

#include "core/files/file.h"
#include "engine/module.h"

// Opens a text file in the folder of a batch, to which all workers of the batch write. Only one worker can
// open it at a time; the others wait up to a minute.
bool OpenBatchReport(XFile &file, uint32_t batchId, const wchar_t *name);
// For a file without a batch, as in a command typed by hand: the terminal shows the report.
void PrintReport(const XStr &text, const STNStdReport &report);
// Returns the name of the source in the report: its path, the names of all joined files or, for audio from a
// pipe such as that of a CD, the number and title of the track.
XStr GetSourceNameForReport(const STQxEncoderFluid &conversion);
// Replaces tabs and line breaks, which separate the cells and rows of a table.
XStr ReplaceCellSeparators(XStr text);
// Appends all bytes or none.
bool AppendBytes(XFile &file, const void *bytes, size_t count);
