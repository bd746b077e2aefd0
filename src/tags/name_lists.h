#pragma once

#include "core/text/string_list.h"

// Two text files in the application's folder with one name per line: the genres that the tag editor suggests,
// and the fields that it shows. Users can edit them. A missing file is created with the default names.

XStr GenresFilePath();
XStr DefaultTagEditFilePath();
XStrList DefaultGenreList();
XStrList DefaultTagEditFields();

void LoadGenreList(XStrList &genres);              // sorted
void LoadDefaultTagEditFields(XStrList &fields);   // in the order of the file
// Each line of the text is one name.
bool SaveGenreList(std::wstring_view text);
bool SaveDefaultTagEditFields(std::wstring_view text);
