#include "engine/queries/report_recorder.h"

XStrList StdReportRecorder::GetErrors()
{
    XStrList lines;
    errors_.Seek(0);
    for (XStr line; errors_.ReadLine(line, false, true);)
        lines.Add(line);
    return lines;
}
