#include "tasks/file_tags.h"

#include "core/file.h"
#include "core/files.h"
#include "core/folders.h"
#include "engine/module_lookup.h"

bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report)
{
    const auto fail = [&](const XStr &message) {
        StdReportError(message, report, "ReplaceFileTags");
        return false;
    };
    clQxDecoder format;
    XFile file, output;
    if (!LoadDecoderForFile(path, format, report) || !file.OpenUpdateMedia(path))
        return fail(FormatOpenFileError(path));
    XTempFileNoCreate copy(CreateFileBeside(path));
    if (copy.IsEmpty() || !output.OpenAlways(copy) || !CopyBytes(file, output) || !output.Close())
        return fail(L"Error copying file '" + path + L"' : " + GetLastErrorText());
    if (!format.DeleteATag(copy, {}) || !format.WriteTags(copy, tags))
        return false;
    if (!PutInPlace(copy, path))
        return fail(L"Error overwriting file '" + path + L"' : " + GetLastErrorText());
    copy.Clear();
    return true;
}
