#include "effects/actions/folder_images.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/process_mutex.h"
#include "effects/bases/batch_files.h"
#include "effects/bases/output_files.h"

#include <algorithm>

static XStrList ListPatterns(const XListElementValue &options)
{
    XStrList patterns;
    if (!options.Contains(L"nofolder"))
        patterns = {L"folder.jpg", L"folder.png", L"cover.jpg", L"cover.png"};
    XStr list = options.Value(L"ext").Lower();
    list.Replace(L"; ", L";");
    for (const XStr &item : XStrList(list, L";"))
        if (!item.IsEmpty())
            patterns.Add(!item.Contains(L".") ? L"*." + item : item.StartsWith(L".") ? L"*" + item : item);
    return patterns;
}

bool clDSP_FolderJpgPreserve::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::BatchID)
        batchId_ = value.Number;
    return true;
}

bool clDSP_FolderJpgPreserve::BeginConversion(STQxEncoderFluid &fluid, const XStr &optionText)
{
    if (!IsRealOutput(fluid.FinalDestination) || fluid.Source.Length() < 4)
        return true;
    const XListElementValue options(optionText);
    const XStrList patterns = ListPatterns(options);
    XProcessMutex mutex(L"mutSingleCopy");
    const XProcessMutex::Guard guard(mutex);
    for (XFindFile file(L"*.*", GetParentFolder(fluid.Source)); file.FindNext();) {
        const XStr name = GetFileName(file);
        const auto matches = [&](const XStr &pattern) { return WildcardMatch(name.Lower(), pattern); };
        if (!file.IsDirectory() && std::ranges::any_of(patterns, matches) && !IsSameFile(file, fluid.Source))
            CopyFolderImage(file, GetParentFolder(fluid.FinalDestination) + name, options.Contains(L"move"));
    }
    return true;
}

// An empty file in the folder of the batch tells the other workers that it is done.
void clDSP_FolderJpgPreserve::CopyFolderImage(const XStr &source, const XStr &destination, bool move) const
{
    const XStr done = BatchFileFor(batchId_, L"FolderJpg", destination);
    if (IsSameFile(source, destination) || (batchId_ && FileExists(done)) ||
        (move && FileExists(destination)))
        return;
    if (!(move ? MoveFile(source, destination) : CopyFile(source, destination, false)))
        StdReportInfo(L"Could not preserve '" + source + L"' as '" + destination + L"' : " +
                          GetLastErrorText(),
                      report_);
    else if (batchId_)
        XFile().Create(done);
}
