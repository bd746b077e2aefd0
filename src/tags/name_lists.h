#pragma once

#include "core/text/string_list.h"

// Two text files in the application's folder, one name a line, by which the user shapes the tag editor: the
// genres that it offers, and the fields that it shows. A missing file is written with the built-in names.

XStr GenresFilePath();
XStr DefaultTagEditFilePath();
XStrList DefaultGenreList();
XStrList DefaultTagEditFields();

void LoadGenreList(XStrList &genres);              // sorted
void LoadDefaultTagEditFields(XStrList &fields);   // in the order of the file
// Each line of the text is a name.
bool SaveGenreList(std::wstring_view text);
bool SaveDefaultTagEditFields(std::wstring_view text);
