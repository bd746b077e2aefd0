#pragma once

#include "core/text/text.h"

// Replaces each accented letter by the plain letter and its accents, which are sorted. Unicode has two
// spellings for such letters, which look the same: file names from a Mac are often spelled in the longer one.
XStr SeparateAccents(std::wstring_view text);
