#pragma once

#include "core/files/file.h"

// Log files for debugging in the user's Documents folder, written only while this is enabled. Child processes
// inherit the setting.
void SetDebugLogEnabled(bool enabled);
bool IsDebugLogEnabled();
// Debug logging is on if this environment variable exists.
inline constexpr const char *DebugLogVariable = "VELLUMSONG_DEBUG";

XStr MakeDebugLogPath();   // returns a new path each time

// A debug log file. It is open only if debug logging is enabled; otherwise the output is discarded.
class XDebugLogFile : public XFile
{
public:
    XDebugLogFile()
    {
        if (IsDebugLogEnabled() && OpenAlways(MakeDebugLogPath()))
            Seek(0, Where::End);
    }
};
