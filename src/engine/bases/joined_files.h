#pragma once

#include "core/report.h"
#include "net/media_file.h"

#include <string_view>

// Files that were joined end to end play up to the end that the first of them states. The user is told, which
// also keeps such a source from being deleted or replaced.

void TellAudioBehindEnd(const STNStdReport &report);

// Tells it if the signature that files of the format begin with occurs between the offset and the tags that
// the file ends with. An ordinary file has next to nothing there. Answers whether it has told.
bool TellIfJoined(XMediaFile &file, int64_t offset, std::string_view signature, const STNStdReport &report);
