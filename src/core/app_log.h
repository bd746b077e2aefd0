#pragma once

#include "core/text/text.h"

// Writes to the application's log file. The first text of a run starts a new file and keeps the previous one
// as a backup. The caller adds the line feeds. If no log file can be written, the text is discarded.
void AppLogWrite(std::string_view utf8);

template <class... Arguments>
void AppLogWriteF(std::wstring_view format, const Arguments &...arguments)
{
    AppLogWrite(XStr::Printf(format, arguments...).ToUTF8());
}

// Logs the versions and the location of the temporary files.
void AppLogStartup(std::wstring_view application, std::wstring_view version);
