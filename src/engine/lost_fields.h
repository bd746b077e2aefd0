#pragma once

#include "tags/tag.h"

#include <optional>

// Most formats don't support all fields. These functions find out which ones a file does not contain as they
// were written.

XStrList FindLostFields(const NTag &written, const NTag &stored);
std::optional<NTag> ReadFileTags(const XStr &path);   // nothing if the file can't be read
// The same for a file. Fields that describe the encoding don't count, and a date is not lost if the file has
// its year.
XStrList FindLostUserFields(const XStr &path, NTag written);
