#pragma once

#include "core/report.h"
#include "core/text/string_list.h"

// For the error about a damaged file: " To convert what it still holds, …". The codec is named as its options
// are.
XStr AdviseToContinue(std::wstring_view codec);

// Collects the errors of a file that the user wants decoded in spite of errors. They are reported when it is
// closed.
class DecodingNotices
{
public:
    void Add(const XStr &text);
    // Reports the errors after a line with their number and kind, then clears the list.
    void Report(const STNStdReport &report, std::wstring_view kind);
    void ReportWithoutNumber(const STNStdReport &report);

private:
    int64_t count_ = 0;
    XStrList texts_;   // without repetitions
};
