#pragma once

#include "tags/tag.h"

#include <optional>

// Most formats don't support all fields. These functions find out which ones a file does not contain as they
// were written.

XStrList FindLostFields(const NTag &written, const NTag &stored);
enum class LostFields { All, OnlyMissed };   // only those that a user would miss
// As FindLostFields, for the tags of an output. Fields that describe the encoding don't count.
XStrList FindLostUserFields(const XStr &path, const XStr &encoder, NTag written,
                            LostFields wanted = LostFields::All);
std::optional<NTag> ReadFileTags(const XStr &path);   // nothing if the file can't be read
