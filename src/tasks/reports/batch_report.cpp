/*
 * Holds the steps that the reports share: opening the file of a batch, naming the source, cleaning
 * text for table cells, and appending. A worker opens the report, appends to it and closes it
 * soon, because others may be waiting for it.
 */
#include "tasks/reports/batch_report.h"

#include "core/files/paths.h"
#include "engine/batch.h"
#include "engine/join_list.h"
#include "tags/tag.h"

bool OpenBatchReport(XFile &file, uint32_t batchId, const wchar_t *name)
{
    const XStr path = GetBatchFolder(batchId) + name;
    return file.Open(path, XFile::Access::ReadWrite, XFile::Disposition::OpenAlways, XFile::Locking::None) &&
           file.OpenUpdateMedia(path);
}

void PrintReport(const XStr &text, const STNStdReport &report)
{
    XStrList lines;
    SplitTextLines(text, lines);
    for (const XStr &line : lines)
        StdReportInfo(line, report);
}

XStr GetSourceNameForReport(const STQxEncoderFluid &conversion)
{
    if (conversion.Source != L"-")
        return DescribeSource(conversion.Source);
    // Track 3 with the title "Intro" becomes "03 Intro". If the tags have neither, the name stays
    // "-".
    NTag tags;
    tags.FromRaw(conversion.TagData);
    int64_t track, total;
    ParseNumberAndTotal(tags.GetValue(L"track"), track, total);
    XStrList name;
    if (track > 0)
        name.Add(XStr::Printf(L"%02lld", track));
    if (const XStr title = tags.GetValue(L"title"); !title.IsEmpty())
        name.Add(ReplaceCellSeparators(title));
    return name.IsEmpty() ? conversion.Source : name.Join(L" ");
}

XStr ReplaceCellSeparators(XStr text)
{
    for (const wchar_t *separator : {L"\r", L"\n", L"\t"})
        text.Replace(separator, L" ");
    return text;
}

bool AppendBytes(XFile &file, const void *bytes, size_t count)
{
    // The old size is taken first, so that cutting the file back to it removes what a failed write
    // left behind.
    const int64_t end = file.GetSize();
    if (file.WriteAt(end, bytes, count))
        return true;
    (void)file.SetSize(end);
    return false;
}
