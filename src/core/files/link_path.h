#pragma once

#include "core/text/text.h"

// Makes a path absolute like MakeAbsolutePath, but doesn't resolve the file itself if it is a symbolic link.
XStr MakeAbsoluteLinkPath(const XStr &path);
