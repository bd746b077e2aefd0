#include "core/report.h"

#include "core/threads/descriptors.h"

// One write for a whole line keeps the lines of threads and processes apart.
static void WriteText(int descriptor, const XStr &text)
{
    if (descriptor <= 0)
        return;
    const std::string bytes = PathToOS(text);   // it may hold file names
    WriteAll(descriptor, bytes.data(), bytes.size());
}

static XStr MakeLine(std::wstring_view text, const char *function)
{
    XStr line(text);
    if (function)
        line += L"  [" + XStr::FromAnsi(function) + L"]";
    return line + L"\r\n";
}

void StdReportDebug(std::wstring_view text, const STNStdReport &report, const char *function, bool lineEnd,
                    std::wstring_view prefix)
{
    if (report.hFileDebug > 0)
        WriteText(report.hFileDebug, XStr(prefix) + (lineEnd ? MakeLine(text, function) : XStr(text)));
}

void StdReportInfo(std::wstring_view text, const STNStdReport &report, const char *function)
{
    StdReportDebug(text, report, function, true, L"*** Information: ");
    WriteText(report.hFileInfo, MakeLine(text, function));
}

void StdReportError(std::wstring_view text, const STNStdReport &report, const char *function)
{
    StdReportDebug(text, report, function, true, L"*** Error: ");
    WriteText(report.hFileError, MakeLine(text, function));
}
