#pragma once

#include "core/files/file.h"
#include "core/report.h"
#include "core/text/string_list.h"

// Removes the name of the reporting function from a line, since users don't need it.
XStr WithoutFunctionName(XStr line);

// Collects the lines that modules report when a window uses them directly, without a worker.
class StdReportRecorder
{
public:
    StdReportRecorder();

    STNStdReport Report() const
    {
        STNStdReport report;
        report.hFileError = errors_.Descriptor();
        report.hFileInfo = infos_.Descriptor();
        return report;
    }
    XStrList GetErrors();
    XStrList GetInfos() { return ReadLines(infos_); }

private:
    static XStrList ReadLines(XFile &file);

    XFile errors_, infos_;   // in memory, since a full disk is one of the errors
};
