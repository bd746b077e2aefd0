#pragma once

#include "core/text/string_list.h"

// The file that stands for several sources which become one output: their paths, one on each line, as the
// bytes that they are. A backslash, a carriage return and a line feed in a path are written \\, \r and \n.

inline constexpr const wchar_t *JoinListExtension = L".vellumsong-concat";

std::string FormatJoinList(const XStrList &paths);
XStrList ParseJoinList(std::string_view bytes);   // an empty line is an empty path
