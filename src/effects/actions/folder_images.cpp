#include "effects/actions/folder_images.h"

#include "core/files/disc_folders.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/file_numbers.h"
#include "core/files/file_patterns.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/text/text_tools.h"
#include "engine/batch_files.h"
#include "naming/replacement.h"

#include <ranges>

// If the folder of a disc has no picture, that of its album is copied, but never moved, since it belongs to
// all discs. Outputs beside their sources need no copy, nor does a disc whose own picture was moved before.
static std::vector<XStr> FindFolderImages(const XListElementValue &options, const XStr &source,
                                          const XStr &output)
{
    std::vector<XStr> images;
    if (!source.Contains(L"/"))   // a source from a pipe has no folder
        return images;
    const bool moves = options.Contains(L"move");
    const auto list = [&](const XStr &folder, const XStrList &patterns) {
        std::vector<XStr> found;
        if (!patterns.IsEmpty())
            for (XFindFile file(L"*.*", folder); file.FindNext();)
                if (!file.IsDirectory() && MatchesAnyPattern(GetFileName(file), patterns))
                    found.push_back(file);
        if (!options.Contains(L"nofolder"))
            for (const XStr &picture : ListAlbumPictures(folder))
                // A picture with another name may be something else, so it stays at least.
                if ((IsAlbumPictureName(picture) || !moves) &&
                    std::ranges::find(found, picture) == found.end())
                    found.push_back(picture);
        std::erase_if(found, [&](const XStr &file) { return IsSameFile(file, source); });
        return found;
    };
    const XStr folder = GetParentFolder(source), album = GetAlbumFolderOfDisc(folder),
               newFolder = GetParentFolder(output);
    images = list(folder, ParseFilePatterns(options.Value(L"ext")));
    if (!album.IsEmpty() && folder != newFolder && std::ranges::none_of(images, IsAlbumPictureName) &&
        !(moves && !list(newFolder, {}).empty()))
        std::ranges::copy(list(album, {}), std::back_inserter(images));
    return images;
}

static constexpr std::wstring_view CopiesName = L"FolderJpgCopies";   // of the records for early copies

static XStr GetPreservedPath(const XStr &image, const XStr &output)
{
    return MakeValidOnDisk(GetParentFolder(output) + GetFileName(image));
}

void clDSP_FolderJpgPreserve::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const
{
    const auto &[source, output] = std::tie(planned.Conversion.Source, planned.Conversion.FinalDestination);
    const XStr folder = GetParentFolder(source);
    const auto [copies, isNew] = planned_.try_emplace({folder, GetParentFolder(output)});
    if (isNew && !options.Contains(L"move"))
        for (const XStr &image : FindFolderImages(options, folder, output))
            if (const XStr path = GetPreservedPath(image, output); FindSameContents(image, path).IsEmpty())
                copies->second[path] = image;
    for (const auto &[path, image] : copies->second) {
        if (IsSameFile(image, source))
            continue;
        planned.Files.Add(path);
        planned.Originals[path] = image;
    }
}

// One file of each pair of folders.
using FilesByFolders = std::map<std::pair<XStr, XStr>, const STPassDSPListFiles *>;

static FilesByFolders FindFolders(const std::vector<STPassDSPListFiles> &files)
{
    FilesByFolders found;
    for (const STPassDSPListFiles &file : files)
        if (const std::pair folders(GetParentFolder(file.in), GetParentFolder(file.out));
            !file.conversionhaderrors && !found.contains(folders) && FileExists(file.out))
            found[folders] = &file;
    return found;
}

bool clDSP_FolderJpgPreserve::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::MovesFilesAtEnd)
        return XListElementValue(value.Text1).Contains(L"move");
    return name == Property::WritesBesideSkipped || FileAction::Get(name, value);
}

bool clDSP_FolderJpgPreserve::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::BatchID) {
        batchId_ = value.Number;
        return true;
    }
    if (name == Property::MovedFiles) {
        moved_ = static_cast<STMovedFiles *>(value.Data);
        return true;
    }
    const bool isCancelled = name == Property::BatchCancelled;
    if (name != Property::BatchEndConversion && !isCancelled)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    const FilesByFolders converted = FindFolders(batch.Files), all = FindFolders(batch.AllFiles);
    ReplaceableFiles replaceable = batch.Replaceable;
    BatchRecords copies(batch.Id, CopiesName);
    const bool areCopiesKnown = copies.Load(report_);
    for (const XStr &path : copies.All() | std::views::keys)
        replaceable.Add(path);
    // Albums that are written to one folder must not replace each other's pictures.
    for (const auto &[folders, file] : all)
        for (const XStr &image : FindFolderImages(batch.Options, file->in, file->out)) {
            const XStr path = GetPreservedPath(image, file->out);
            if (replaceable.Contains(path))
                kept_.Add(FindSameContents(image, path));
            if (moved_ && IsSameFile(image, path))   // outputs beside their sources keep the pictures there
                moved_->Needed.Add(image);
        }
    // Folders whose songs all failed get their pictures when the conversion is repeated. After a
    // cancellation, the remaining songs may be converted to another folder.
    FilesByFolders failed;
    for (const STPassDSPListFiles &file : batch.Files)
        if (file.conversionhaderrors)
            failed[{GetParentFolder(file.in), GetParentFolder(file.out)}] = &file;
    for (const auto &[folders, file] : failed)
        if (moved_ && (isCancelled || !all.contains(folders)))
            for (const XStr &image : FindFolderImages(batch.Options, file->in, file->out))
                moved_->Needed.Add(image);
    for (const auto &[folders, file] : converted)
        Preserve(batch.Options, file->in, file->out, replaceable);
    bool isComplete = areCopiesKnown;
    for (const STPassDSPListFiles &file : batch.Files)
        isComplete = (file.conversionhaderrors || IsDiskConnected(file.out, report_)) && isComplete;
    // A run that was cancelled leaves the pictures of its finished albums to the one that repeats it.
    std::vector<STPassDSPListFiles> repeated;
    std::ranges::copy_if(batch.AllFiles, std::back_inserter(repeated), &STPassDSPListFiles::isOfRepeatedRun);
    const FilesByFolders finishedBefore = FindFolders(repeated);
    for (const auto &[folders, file] : all) {
        if (converted.contains(folders))
            continue;
        if (!batch.Options.Contains(L"move"))
            UpdateImages(batch.Options, file->in, file->out, batch.Replaceable);
        else if (finishedBefore.contains(folders))
            Preserve(batch.Options, file->in, file->out, batch.Replaceable);
    }
    value.OutValue = written_;
    return isComplete;
}

void clDSP_FolderJpgPreserve::NoteCopy(const XStr &image)
{
    const bool isPicture = IsOneOfNoCase(GetFileExtension(image), {L".jpg", L".jpeg", L".png"});
    written_ |= isPicture ? BatchOutput::Covers : BatchOutput::OtherFiles;
}

// For albums whose songs were all skipped. If an earlier run was cancelled, they have no pictures yet. Others
// are replaced only if the user agreed, and get no second version beside them.
void clDSP_FolderJpgPreserve::UpdateImages(const XListElementValue &options, const XStr &source,
                                           const XStr &output, const ReplaceableFiles &replaceable)
{
    for (const XStr &image : FindFolderImages(options, source, output)) {
        const XStr path = GetPreservedPath(image, output);
        if (FileExists(path) && !replaceable.Contains(path))
            continue;
        if (CopyUnderFreeName(image, path, kept_.Contains(path) ? ReplaceableFiles() : replaceable).IsEmpty())
            ReportFailure(image, path);
        else
            NoteCopy(image);
    }
}

bool clDSP_FolderJpgPreserve::BeginConversion(STQxEncoderFluid &, const XStr &options)
{
    options_.Parse(options);
    return true;
}

bool clDSP_FolderJpgPreserve::AfterConversion(STQxEncoderFluid &conversion)
{
    if (conversion.Error || !FileExists(conversion.Destination))
        return true;
    if (!batchId_)
        Preserve(options_, conversion.Source, conversion.Destination, conversion.Replaceable);
    else if (!options_.Contains(L"move"))
        CopyNewImages(conversion.Source, conversion.Destination);
    return true;
}

// The first finished song of a folder brings its pictures, since the disk may be full at the end of the
// batch, or the run be cancelled. What is not copied here, because a file has its name or for lack of space,
// is left to the end, which also updates these copies if the pictures have changed since.
void clDSP_FolderJpgPreserve::CopyNewImages(const XStr &source, const XStr &output) const
{
    XFile mark;
    const XStr folders = GetParentFolder(source) + L"\n" + GetParentFolder(output);
    if (!mark.Open(BatchFileFor(batchId_, L"FolderJpg", folders), XFile::Access::ReadWrite,
                   XFile::Disposition::CreateNew))
        return;
    for (const XStr &image : FindFolderImages(options_, source, output))
        if (const XStr path = GetPreservedPath(image, output);
            !FileExists(path) && CopyUnderFreeName(image, path) == path)
            (void)BatchRecords(batchId_, CopiesName).Append(path, {});   // the end reports failures
}

void clDSP_FolderJpgPreserve::Preserve(const XListElementValue &options, const XStr &source,
                                       const XStr &output, const ReplaceableFiles &replaceable)
{
    const ReplaceableFiles none;
    for (const XStr &image : FindFolderImages(options, source, output)) {
        const XStr path = GetPreservedPath(image, output);
        const bool moves = options.Contains(L"move");
        const bool isOfDisc = GetParentFolder(image) == GetParentFolder(source);
        if (moves && FileExists(path))
            continue;
        const bool isDone =
            moves ? (isOfDisc && !moved_ ? MoveFile(image, path) : CopyFile(image, path, true))
                  : !CopyUnderFreeName(image, path, kept_.Contains(path) ? none : replaceable).IsEmpty();
        if (!isDone)
            ReportFailure(image, path);
        else if (moves)   // a copy may have been there already
            NoteCopy(image);
        if (isDone && moves && isOfDisc && moved_)
            moved_->Copies[image] = path;
    }
}

void clDSP_FolderJpgPreserve::ReportFailure(const XStr &image, const XStr &path) const
{
    StdReportInfo(L"Could not preserve '" + image + L"' as '" + path + L"' : " + GetLastErrorText(), report_);
    if (moved_)
        moved_->Needed.Add(image);
}
