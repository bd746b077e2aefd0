#pragma once

#include "tags/tag.h"

// In tags, carriage returns separate the values of a field; in the editor's single line, "; " does. For
// fields with a single value, the line shows its line breaks as {CR} and {LF}, or as carriage returns without
// useBraces.
void ConvertTagLineBreaks(std::wstring_view fieldName, XStr &value, bool toEditing, bool useBraces);

// Returns whether "; " separates values in formats that store one text for each field. In other fields, it
// can be part of the text.
bool SplitsAtSemicolons(std::wstring_view fieldName);
// For those formats: convert several values to one text, and back.
XStr JoinFieldValues(const STInternalTag &field);
XStr SplitFieldValues(std::wstring_view fieldName, XStr text);

// Splits a text at the carriage returns that separate values. Those before line feeds belong to line breaks.
XStrList SplitValues(std::wstring_view text);

// Replaces other line breaks by line feeds, as carriage returns would separate values.
void UseLineFeeds(XStr &text);

// Replaces the various Unicode spaces of online sources with ordinary ones, and trims the text.
void NormalizeSpaces(XStr &text);

// Decodes text that should be UTF-8. Text that is not valid UTF-8 is decoded as Shift-JIS if it
// certainly is, and otherwise as Windows-1252.
XStr DecodeTagText(std::string_view bytes);
// Encodes text for old formats: as Windows-1252 if DecodeTagText then returns the same text, otherwise as
// UTF-8.
std::string EncodeTagText(const XStr &text);

// Whether a text that was decoded as Windows-1252 seems to have another encoding, such as Shift-JIS or one
// for Cyrillic. Such a text has many characters beyond ASCII in a row, or undefined ones.
bool MayHaveOtherEncoding(const XStr &text);

// The names of APE items and Vorbis comments must be ASCII. Some programs can't read a tag that contains
// another name, so other characters are percent-encoded as in URLs. The last allowed one is "}" in Vorbis
// comments, and "~" in APE items. With encodesFirst, the first character is always encoded.
std::string EncodeTagFieldName(const XStr &name, bool encodesFirst = false, char last = '}');
XStr DecodeTagFieldName(std::string_view bytes);

// Returns whether a character belongs to a word when the tag rules change the case. Only separators don't.
bool IsTagWordCharacter(wchar_t c);

// Returns whether the field has names or other texts, whose case may be changed. Others have numbers, codes,
// identifiers or addresses.
bool HasWords(std::wstring_view fieldName);

// Marks the characters of web addresses within a text. Their case must not be changed.
std::vector<bool> FindWebAddresses(std::wstring_view text);
