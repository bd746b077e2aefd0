#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"
#include "core/report.h"
#include "core/text/string_list.h"

// A line without the name of the function that reported it, which means nothing to users.
XStr WithoutFunctionName(XStr line);

// Keeps the lines of modules that work for a window instead of a worker.
class StdReportRecorder
{
public:
    StdReportRecorder()
    {
        errors_.Create(errorPath_);
        infos_.Create(infoPath_);
    }

    STNStdReport Report() const
    {
        STNStdReport report;
        report.hFileError = errors_.Descriptor();
        report.hFileInfo = infos_.Descriptor();
        return report;
    }
    XStrList GetErrors() { return ReadLines(errors_); }
    XStrList GetInfos() { return ReadLines(infos_); }

private:
    static XStrList ReadLines(XFile &file);

    XTempFile errorPath_, infoPath_;
    XFile errors_, infos_;
};
