#pragma once

#include "core/text/string_list.h"

// A list of sources that are joined into one output. The file holds one path per line, in the bytes of the
// file system. A backslash, a carriage return and a line feed in a path are written as \\, \r and \n.

inline constexpr const wchar_t *JoinListExtension = L".vellumsong-concat";

bool IsJoinList(const XStr &source);
std::string FormatJoinList(const XStrList &paths);
XStrList ParseJoinList(std::string_view bytes);   // an empty line is an empty path
// Returns the name of a source for messages: its path, or the names of the files that it joins.
XStr DescribeSource(const XStr &source);
// Returns the source itself, or the first of the files that it joins, whose tags the output has.
XStr FirstSourceFile(const XStr &source);
[[nodiscard]] bool LoadJoinList(const XStr &path, XStrList &files);
