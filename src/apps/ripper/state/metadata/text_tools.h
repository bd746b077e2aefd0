#pragma once

#include "tags/tag.h"

// Commands that rewrite every text of a tag. Only ASCII letters change their case. Elements that programs
// read (rip results, disc identifiers) are left alone.

// Upper case at the start of every word.
void capitalize(NTag &tag);
// Upper case at the start of the text and of words of three letters or more, lower case elsewhere.
void smartCapitalize(NTag &tag);
// Finds in any letter case.
void batchReplace(NTag &tag, const XStr &find, const XStr &replacement);
