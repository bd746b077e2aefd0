#pragma once

#include "core/text/text.h"

// Functions for the case of letters of all scripts, whatever the user's locale is. XStr::Upper and
// XStr::Lower, which are for identifiers, change only ASCII letters.

XStr ToUpperCase(std::wstring_view text);   // can be longer than the text: "ß" becomes "SS"
XStr ToLowerCase(std::wstring_view text);
wchar_t ToCapital(wchar_t c);   // the form of a letter at the start of a word
bool IsLetter(wchar_t c);

// Texts that differ only in case have the same result. A letter beyond ASCII never becomes an ASCII letter,
// so that no other text equals an identifier.
wchar_t FoldCase(wchar_t c);
XStr FoldCase(std::wstring_view text);
