#pragma once

#include "core/files/file.h"

// Opens a text that all workers of a batch write together, in the folder of the batch. Only one worker has
// the file at a time. The others wait for it, up to a minute.
bool OpenBatchReport(XFile &file, uint32_t batchId, const wchar_t *name);
// Adds all of it to the end, or nothing.
bool AppendBytes(XFile &file, const void *bytes, size_t count);
