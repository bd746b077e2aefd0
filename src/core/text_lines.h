#pragma once

#include "core/text.h"

// Takes the first line off the bytes of a text file: UTF-16, UTF-8 or Windows-1252. It ends at a line feed, a
// carriage return, or both in this order; zeros and byte-order marks go. False when no line is left.
bool TakeTextLine(std::string_view &rest, bool utf16, bool utf8, XStr &line);
