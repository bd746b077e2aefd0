#pragma once

#include "tags/tag.h"

// These functions change the texts of a tag.

// Capitalizes every word in the fields with names and other texts: see HasWords.
void capitalize(NTag &tag);
// Capitalizes the start of each of these fields, and words of three letters or more. All other letters become
// lower case. Lyrics stay as they are.
void smartCapitalize(NTag &tag);
// Replaces the text in all fields except rip results and identifiers. The search ignores case.
void batchReplace(NTag &tag, const XStr &find, const XStr &replacement);
