#pragma once

#include "core/text/text.h"

// The log of the application in its folder, with that of the run before beside it. The first text of a run
// starts a new one. Texts bring their own line ends; where no log can be written they are dropped.
void AppLogWrite(std::string_view utf8);

template <class... Arguments>
void AppLogWriteF(std::wstring_view format, const Arguments &...arguments)
{
    AppLogWrite(XStr::Printf(format, arguments...).ToUTF8());
}

// What one wants to know first of a run: the versions and the place of the temporary files.
void AppLogStartup(std::wstring_view application, std::wstring_view version);
