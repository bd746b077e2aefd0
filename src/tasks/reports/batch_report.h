#pragma once

#include "core/files/file.h"
#include "engine/module.h"

// Opens a text that all workers of a batch write together, in the folder of the batch. Only one worker has
// the file at a time. The others wait for it, up to a minute.
bool OpenBatchReport(XFile &file, uint32_t batchId, const wchar_t *name);
// The file that is reported on. Audio that comes through a pipe, as from a CD, has the track's number and
// title.
XStr NameInReport(const STQxEncoderFluid &fluid);
// A text without the characters that part cells and lines.
XStr AsReportCell(XStr text);
// Adds all of it to the end, or nothing.
bool AppendBytes(XFile &file, const void *bytes, size_t count);
