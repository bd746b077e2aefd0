#include "engine/queries/report_recorder.h"

#include "core/text/text_lines.h"

#include <algorithm>

#include <sys/mman.h>

XStr WithoutFunctionName(XStr line)
{
    // The name stands in brackets after two spaces. The ripper's checksums also stand in brackets, but after
    // three.
    const std::wstring &text = line.Text();
    const size_t end = text.find_last_not_of(L' ', text.rfind(L'[') - 1) + 1;
    const bool hasName = line.EndsWith(L"]") && text.compare(end, 3, L"  [") == 0 &&
                         text.find(L' ', end + 3) == std::wstring::npos;
    return hasName ? line.Left(static_cast<int64_t>(end)) : line;
}

StdReportRecorder::StdReportRecorder()
{
    for (XFile *const file : {&errors_, &infos_})
        file->Attach(clFD(memfd_create("report", MFD_CLOEXEC)));
}

XStrList StdReportRecorder::GetErrors()
{
    if (!errors_.IsOpen())   // the system has no free descriptor: what failed is unknown
        return {L"The errors of this step could not be recorded."};
    return ReadLines(errors_);
}

XStrList StdReportRecorder::ReadLines(XFile &file)
{
    std::string text(static_cast<size_t>(std::max<int64_t>(file.GetSize(), 0)), '\0');
    XStrList lines;
    if (file.ReadAt(0, text.data(), text.size()))
        for (XStr &line : TakePipeLines(text, true))   // paths in the lines may be invalid UTF-8
            lines.Add(WithoutFunctionName(std::move(line)));
    return lines;
}
