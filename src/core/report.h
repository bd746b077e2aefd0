#pragma once

#include "core/text/text.h"

// Where a module tells what it does and what went wrong. A descriptor of 0 or -1 is silent.
struct STNStdReport {
    int hFileError = 0;
    int hFileInfo = 0;
    int hFileDebug = 0;
};

// Each writes one line in one piece; the function's name follows the text in square brackets.
void StdReportDebug(std::wstring_view text, const STNStdReport &report, const char *function = nullptr,
                    bool lineEnd = true, std::wstring_view prefix = {});
void StdReportInfo(std::wstring_view text, const STNStdReport &report, const char *function = nullptr);
void StdReportError(std::wstring_view text, const STNStdReport &report, const char *function = nullptr);
