#pragma once

#include "tags/tag.h"

#include <optional>

// Most formats don't support all fields. These functions find out which ones a file does not contain as they
// were written.

XStrList FindLostFields(const NTag &written, const NTag &stored);
std::optional<NTag> ReadFileTags(const XStr &path);   // nothing if the file can't be read
// Ignores fields that programs write to describe the encoding, and a date of which the file has the year.
XStrList FindLostUserFields(const XStr &path, NTag written);
