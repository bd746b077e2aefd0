#pragma once

#include "core/text/string_list.h"
#include "tags/tag.h"

// Rules that change the text of values.

// The lines form pairs: a text to find, and its replacement or "[remove]". With "[nocase]" at the end of the
// first one, the search ignores case.
void ReplaceTexts(NTag &tags, const XStrList &lines);

// Replaces text in fields that can have several values.
void ReplaceInMultiFields(NTag &tags, std::wstring_view from, std::wstring_view to);

// Changes only names and other texts, and no web addresses in them.
enum class LetterCase { Keep, Lower, Upper, EveryWord, LongWords };
void ChangeLetterCase(NTag &tags, LetterCase letterCase);
