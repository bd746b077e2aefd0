#pragma once

#include "core/report.h"
#include "net/media_file.h"

#include <string_view>

// If audio files were concatenated, decoders stop at the end of the first one. These functions report
// that more audio follows, as damage, so that the source is neither deleted nor replaced.

void WarnAudioAfterEnd(const STNStdReport &report);

// Warns if the format's signature occurs between the offset and the tags at the end of the file, where an
// ordinary file has little or no data. Returns whether there was a warning.
bool WarnIfConcatenated(XMediaFile &file, int64_t offset, std::string_view signature,
                        const STNStdReport &report);

// Returns the total size of the tags of all kinds at the end of a file.
int64_t SizeOfTagsAtEnd(XMediaFile &file);

// Whether nothing but tags, and zeros or a line end, follows the offset. Programs that don't know a format
// append them to any file.
bool HasOnlyTagsAfter(XMediaFile &file, int64_t offset);
