#pragma once

#include "core/text/text.h"

// Dates in tags have one to six parts: "2004", "2004-05-12", "2004-05-12T13:45:00".
bool IsTimestamp(std::wstring_view text);
// Other formats separate the parts by other characters or not at all, or end with the "Z" of UTC. Returns
// texts that are no complete date unchanged.
XStr ToTimestamp(const XStr &text);

// Returns "2004" for "2004 03 23" and "23.03.2004". A text that doesn't start with a number, or contains no
// year of four digits, stays as it is.
XStr YearWithoutDate(const XStr &year);
// Returns false for mistyped years such as "20001", and for those after the next one.
bool ContainsYear(const XStr &date);
bool MatchesPattern(std::wstring_view text, std::wstring_view pattern);   // "#" matches a digit
