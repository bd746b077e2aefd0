#include "effects/actions/folder_images.h"

#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/file_numbers.h"
#include "core/files/file_patterns.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "engine/batch_files.h"
#include "naming/replacement.h"

#include <map>
#include <set>

static XStrList ListPatterns(const XListElementValue &options)
{
    XStrList patterns;
    if (!options.Contains(L"nofolder"))
        patterns = {L"folder.jpg", L"folder.png", L"cover.jpg", L"cover.png"};
    patterns.Append(ParseFilePatterns(options.Value(L"ext")));
    return patterns;
}

static std::vector<XStr> FindFolderImages(const XListElementValue &options, const XStr &source)
{
    const XStrList patterns = ListPatterns(options);
    std::vector<XStr> images;
    if (!source.Contains(L"/"))   // a source from a pipe has no folder
        return images;
    for (XFindFile file(L"*.*", GetParentFolder(source)); file.FindNext();)
        if (!file.IsDirectory() && MatchesAnyPattern(GetFileName(file), patterns) &&
            !IsSameFile(file, source))
            images.push_back(file);
    return images;
}

static XStr GetPreservedPath(const XStr &image, const XStr &output)
{
    return MakeValidOnDisk(GetParentFolder(output) + GetFileName(image));
}

void clDSP_FolderJpgPreserve::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const
{
    const auto &[source, output] = std::tie(planned.Conversion.Source, planned.Conversion.FinalDestination);
    for (const XStr &image : FindFolderImages(options, source))
        if (const XStr path = GetPreservedPath(image, output);
            !options.Contains(L"move") && FindSameContents(image, path).IsEmpty())
            planned.Files.Add(path);
}

bool clDSP_FolderJpgPreserve::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::BatchID) {
        batchId_ = value.Number;
        return true;
    }
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    std::map<std::pair<XStr, XStr>, const STPassDSPListFiles *> folders;   // one file of each pair
    for (const STPassDSPListFiles &file : batch.Files)
        if (!file.conversionhaderrors && FileExists(file.out))
            folders.emplace(std::pair(GetParentFolder(file.in), GetParentFolder(file.out)), &file);
    // Albums that are written to one folder must not replace each other's pictures.
    for (const auto &[folder, file] : folders)
        for (const XStr &image : FindFolderImages(batch.Options, file->in))
            kept_.Add(FindSameContents(image, GetPreservedPath(image, file->out)));
    for (const auto &[folder, file] : folders)
        Preserve(batch.Options, file->in, file->out, batch.Replaceable);
    if (!batch.Options.Contains(L"move"))
        AddMissingImages(batch);
    return true;
}

// If an earlier run was cancelled, the albums that it had finished have no pictures yet.
void clDSP_FolderJpgPreserve::AddMissingImages(const FinishedBatch &batch) const
{
    std::set<std::pair<XStr, XStr>> folders;
    for (const STPassDSPListFiles &file : batch.AllFiles) {
        const XStr folder = GetParentFolder(file.out);
        if (!file.isFromEarlierRun || !folders.emplace(GetParentFolder(file.in), folder).second ||
            !FileExists(file.out))
            continue;
        for (const XStr &image : FindFolderImages(batch.Options, file.in))
            if (const XStr path = GetPreservedPath(image, file.out);
                !FileExists(path) && CopyUnderFreeName(image, path).IsEmpty())
                ReportFailure(image, path);
    }
}

bool clDSP_FolderJpgPreserve::BeginConversion(STQxEncoderFluid &, const XStr &options)
{
    options_.Parse(options);
    return true;
}

bool clDSP_FolderJpgPreserve::AfterConversion(STQxEncoderFluid &conversion)
{
    if (!batchId_ && !conversion.Error && FileExists(conversion.Destination))
        Preserve(options_, conversion.Source, conversion.Destination, conversion.Replaceable);
    return true;
}

void clDSP_FolderJpgPreserve::Preserve(const XListElementValue &options, const XStr &source,
                                       const XStr &output, const ReplaceableFiles &replaceable) const
{
    const ReplaceableFiles none;
    for (const XStr &image : FindFolderImages(options, source)) {
        const XStr path = GetPreservedPath(image, output);
        const bool isDone =
            options.Contains(L"move")
                ? FileExists(path) || MoveFile(image, path)
                : !CopyUnderFreeName(image, path, kept_.Contains(path) ? none : replaceable).IsEmpty();
        if (!isDone)
            ReportFailure(image, path);
    }
}

void clDSP_FolderJpgPreserve::ReportFailure(const XStr &image, const XStr &path) const
{
    StdReportInfo(L"Could not preserve '" + image + L"' as '" + path + L"' : " + GetLastErrorText(), report_);
}
