#include "tasks/reports/batch_report.h"

#include "engine/batch.h"

bool OpenBatchReport(XFile &file, uint32_t batchId, const wchar_t *name)
{
    const XStr path = GetBatchFolder(batchId) + name;
    return file.Open(path, XFile::Access::ReadWrite, XFile::Disposition::OpenAlways, XFile::Locking::None) &&
           file.OpenUpdateMedia(path);
}

bool AppendBytes(XFile &file, const void *bytes, size_t count)
{
    const int64_t end = file.GetSize();
    if (file.WriteAt(end, bytes, count))
        return true;
    (void)file.SetSize(end);
    return false;
}
