#pragma once

#include "core/text/string_list.h"

// Takes the first line off the bytes of a text file: UTF-16, UTF-8 or Windows-1252. It ends at a line feed, a
// carriage return, or both in this order; zeros and byte-order marks go. False when no line is left.
bool TakeTextLine(std::string_view &rest, bool utf16, bool utf8, XStr &line);

// The lines of a text that people have written, in whatever encoding: UTF-16 has its mark, and what is no
// UTF-8 is Windows-1252.
XStrList SplitTextLines(const XMem &text);

// Takes the lines off the start of what has come through a pipe, whatever ends them; empty ones go. Once the
// pipe has ended, the last one needs no end. Bytes that are no UTF-8 travel on as in paths.
XStrList TakePipeLines(std::string &text, bool ended);
