#pragma once

#include "core/report.h"

// Logs the start and end of a module function for debugging.
class EntryTrace
{
public:
    EntryTrace(const STNStdReport &report, const char *entry) : report_(report), entry_(entry)
    {
        StdReportDebug(L"->->", report_, entry_);
    }
    ~EntryTrace() { StdReportDebug(L"<-<-", report_, entry_); }
    EntryTrace(const EntryTrace &) = delete;
    EntryTrace &operator=(const EntryTrace &) = delete;

private:
    const STNStdReport &report_;
    const char *entry_;
};
