#pragma once

#include "tags/tag.h"

// These functions change all texts of a tag. Machine-readable fields, such as rip results and identifiers,
// stay unchanged.

// Capitalizes every word.
void capitalize(NTag &tag);
// Capitalizes the start of the text and words of three letters or more. All other letters become lower case.
void smartCapitalize(NTag &tag);
// The search ignores case.
void batchReplace(NTag &tag, const XStr &find, const XStr &replacement);
