#pragma once

#include "core/text/text.h"

// Several values of a field are parted by carriage returns in tags and by "; " in the one line in which the
// user edits them. A field of a single value shows its own line breaks there as {CR} and {LF}, or without
// braces as plain carriage returns.
void ConvertTagLineBreaks(std::wstring_view fieldName, XStr &value, bool toEditing, bool useBraces);

// For formats that have one text for each field: there, several artists, genres or composers are parted by
// "; " as well.
XStr JoinFieldValues(std::wstring_view fieldName, XStr value);
XStr SplitFieldValues(std::wstring_view fieldName, XStr text);

// Makes ordinary blanks of the many spaces that online sources use, and takes those at the ends away.
void NormalizeSpaces(XStr &text);

// The text of a field that ought to be UTF-8. Where it is none, a program wrote it in Windows-1252.
XStr DecodeTagText(std::string_view bytes);

// Whether it is a part of a word when the case of tags is changed. Only the characters that part words are
// none.
bool IsTagWordCharacter(wchar_t c);
