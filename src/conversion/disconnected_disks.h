#pragma once

#include "core/text/string_list.h"

// If a disk is disconnected during a conversion, unfinished files stay on it, and music players list them.
// The application's folder keeps their paths until they can be deleted.

// After a failed conversion: remembers the temporary files of its worker that are beside the output, and all
// others there whose names have this ending. Does nothing if the disk is a fixed one.
void DeleteWhenReconnected(const XStr &output, const XStr &mountPoint, const XStrList &temporaryFiles,
                           const XStr &ending);
void DeleteFilesOnReconnectedDisks();
