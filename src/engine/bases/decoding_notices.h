#pragma once

#include "core/report.h"
#include "core/text/string_list.h"

// What is wrong with a file that the user wants decoded whatever its errors: told when it is closed.
class DecodingNotices
{
public:
    void Add(const XStr &text);
    void Report(const STNStdReport &report, std::wstring_view kind);   // and forgets them

private:
    int64_t count_ = 0;
    XStrList texts_;   // each once
};
