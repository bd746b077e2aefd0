#pragma once

#include "tags/tag.h"

// Rules that change what values say.

// Pairs of lines: a text to find, and what to put in its place or "[remove]". With "[nocase]" behind the
// first neither case matters.
void ReplaceTexts(NTag &tags, const XStr &pairs);

// In the fields whose several values people write in one line.
void ReplaceInMultiFields(NTag &tags, std::wstring_view from, std::wstring_view to);

enum class LetterCase { Keep, Lower, Upper, EveryWord, LongWords };
void ChangeLetterCase(NTag &tags, LetterCase letterCase);
