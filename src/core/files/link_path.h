#pragma once

#include "core/text/text.h"

// Makes a path absolute, but keeps the name of the file if it is a symbolic link. Absolute paths without "."
// and ".." are returned unchanged, even if some of their folders are links.
XStr MakeAbsoluteLinkPath(const XStr &path);
