#pragma once

#include "core/text/string_list.h"

// Removes the first line from the bytes of a text file in UTF-16, UTF-8 or Windows-1252. A line ends with LF,
// CR or CR LF. Zeros and byte order marks are discarded. Returns false if no line is left.
bool TakeTextLine(std::string_view &rest, bool utf16, bool utf8, XStr &line);

// Splits a text file of unknown encoding into lines. A byte order mark identifies little-endian UTF-16; text
// that is not valid UTF-8 is taken as Windows-1252.
XStrList DecodeTextLines(const XMem &text);

// Removes the complete lines from the output of a pipe and returns them without empty ones. At the end of the
// pipe, the last line needs no line feed. Invalid UTF-8 is preserved as in paths.
XStrList TakePipeLines(std::string &text, bool ended);
