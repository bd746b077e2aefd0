#include "engine/queries/report_recorder.h"

#include "core/threads/descriptors.h"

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
    for (XFile *const file : {&errors_, &infos_}) {
        int memory = memfd_create("report", MFD_CLOEXEC);
        file->AttachDup(memory);
        CloseDescriptor(memory);
    }
}

XStrList StdReportRecorder::ReadLines(XFile &file)
{
    XStrList lines;
    file.Seek(0);
    for (XStr line; file.ReadLine(line, false, true);)
        lines.Add(WithoutFunctionName(std::move(line)));
    return lines;
}
