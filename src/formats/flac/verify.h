#pragma once

#include "core/text/text.h"

// Decodes the whole file. Returns whether it has no errors and matches its MD5 sum.
bool VerifyFLACFile(const XStr &path);
