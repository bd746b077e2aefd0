#pragma once

#include "core/text/options.h"

// Returns the folder that the user chose for a task or an effect, also if its disk has another mount point
// now. The option "bookmark" identifies the disk. Returns an empty path while the disk is not mounted: its
// last path could be an ordinary folder.
XStr FindChosenFolder(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark);
// Explains why FindChosenFolder returned an empty path.
XStr FormatMissingFolderError(const XStr &lastPath, const XListElementValue &options,
                              const wchar_t *bookmark);
