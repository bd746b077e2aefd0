#pragma once

#include "core/files/file.h"

// Traces for the search of faults: files in the user's Documents folder, written only while this is switched
// on. Every child process started meanwhile writes them, too.
void SetDebugLogEnabled(bool enabled);
bool IsDebugLogEnabled();
// The environment variable that switches it on, whatever its value.
inline constexpr const char *DebugLogVariable = "VELLUMSONG_DEBUG";

XStr MakeDebugLogPath();   // another one each time

// Open while there is something to trace. What is written to it otherwise is dropped.
class XDebugLogFile : public XFile
{
public:
    XDebugLogFile()
    {
        if (IsDebugLogEnabled() && OpenAlways(MakeDebugLogPath()))
            Seek(0, Where::End);
    }
};
