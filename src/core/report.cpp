/*
 * Writes reports to the descriptors in STNStdReport. Information, damage and errors first pass
 * through StdReportDebug, which adds a label for the debug log, and then go to their own
 * destination. MakeLine appends the function name and the line end.
 */
#include "core/report.h"

#include "core/threads/descriptors.h"

// Each line is written with one call, so that lines of different threads and processes don't mix.
static void WriteText(int descriptor, const XStr &text)
{
    // Descriptor 0 stands for no destination, as do negative ones.
    if (descriptor <= 0)
        return;
    const std::string bytes = PathToOS(text);                 // preserves the bytes of file names
    (void)WriteAll(descriptor, bytes.data(), bytes.size());   // there is nobody else to tell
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
    // Tested here as well, so that no text is composed without a debug log.
    if (report.hFileDebug > 0)
        WriteText(report.hFileDebug, XStr(prefix) + (lineEnd ? MakeLine(text, function) : XStr(text)));
}

void StdReportInfo(std::wstring_view text, const STNStdReport &report, const char *function)
{
    StdReportDebug(text, report, function, true, L"*** Information: ");
    WriteText(report.hFileInfo, MakeLine(text, function));
}

void StdReportDamage(std::wstring_view text, const STNStdReport &report, const char *function)
{
    const XStr line = (report.DamagedFile.IsEmpty() ? XStr() : L"'" + report.DamagedFile + L"': ") + text;
    StdReportDebug(line, report, function, true, L"*** Damage: ");
    // Only 0 falls back to the information log; a negative descriptor suppresses the line.
    WriteText(report.hFileDamage ? report.hFileDamage : report.hFileInfo, MakeLine(line, function));
}

void StdReportError(std::wstring_view text, const STNStdReport &report, const char *function)
{
    StdReportDebug(text, report, function, true, L"*** Error: ");
    // A collected error replaces the line in the error log, and is stored without the function
    // name.
    if (report.FileErrors && !report.FailedFile.IsEmpty())
        return report.FileErrors->push_back({report.FailedFile, text});
    WriteText(report.hFileError, MakeLine(text, function));
}
