#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"
#include "core/report.h"
#include "core/text/string_list.h"

// Keeps the error lines of modules that work for a window instead of a worker.
class StdReportRecorder
{
public:
    StdReportRecorder() { errors_.Create(path_); }

    STNStdReport Report() const
    {
        STNStdReport report;
        report.hFileError = errors_.Descriptor();
        return report;
    }
    XStrList GetErrors();

private:
    XTempFile path_;
    XFile errors_;
};
