#include "engine/worker/conversion_output.h"

#include "core/files/companions.h"
#include "core/files/creation_error.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/unfinished_output.h"
#include "engine/worker/tag_assembly.h"
#include "engine/worker_status.h"

#include <filesystem>

namespace
{

XStr ExtensionOf(const XStr &path)
{
    const XStr extension = GetFileExtension(path);
    return extension == L"." ? XStr() : extension;
}

}   // namespace

ConversionOutput::~ConversionOutput()
{
    if (!written_.IsEmpty())
        DeleteFile(written_);
    for (const auto &file : conversion_.Companions)
        DeleteFile(file.Written);
}

bool ConversionOutput::Fail(std::wstring_view message) const
{
    StdReportError(message, channel_.Report(), "QxCoreConverter");
    return false;
}

bool ConversionOutput::IsVolumeMounted()
{
    if (!options_.MountPoint.IsEmpty())
        volumes_.Add(PathToOS(options_.MountPoint));
    return volumes_.IsStillMounted(PathToOS(options_.Destination));
}

bool ConversionOutput::Create()
{
    if (!IsVolumeMounted())
        return false;
    const XStr folder = GetParentFolder(options_.Destination);
    if (!CreateFolderPath(folder))
        return FailToCreate(L"output folder", folder, folder);
    // The prefix "wtf" is historical.
    const auto createInTemporaryFolder = [this] {
        return options_.CreateTemporaryFile(L"wtf", channel_.Report(), ExtensionOf(options_.Destination),
                                            0666);
    };
    // From such a folder, a music library imports each new file at once, even an unfinished one.
    written_ = IsInITunesAutoAddFolder(options_.Destination) ? createInTemporaryFolder()
                                                             : CreateUnfinishedFile(options_.Destination);
    // Some network folders refuse to open a new file again.
    if (!written_.IsEmpty() && !CanBeReopened(written_) && DeleteFile(written_))
        written_ = createInTemporaryFolder();
    if (written_.IsEmpty())
        return FailToCreate(L"a file in", folder, options_.Destination);
    conversion_.Destination = written_;
    channel_.SendStatus(WorkerStatus::TemporaryFile, written_);
    return true;
}

// errno holds the reason.
bool ConversionOutput::FailToCreate(const wchar_t *what, const XStr &folder, const XStr &path) const
{
    const bool isDiskFull = errno == ENOSPC;
    (void)Fail(XStr(L"Error: Unable to create ") + what + L" '" + folder + L"' : " +
               GetCreationErrorText(path));
    if (isDiskFull)
        ReportFullDisk();
    return false;
}

XStr ConversionOutput::CreateUnfinishedFile(const XStr &destination) const
{
    constexpr int maxAttempts = 1000;
    const XStr extension = ExtensionOf(destination);
    XStr title = GetFileTitle(destination);
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
        const bool hasTag = attempt == 0 || !options_.UnfinishedTag.IsEmpty();
        const XStr tag = hasTag ? options_.UnfinishedTag : MakeUniqueTag();
        const XStr path = GetParentFolder(destination) + MakeUnfinishedName(title, extension, tag);
        if (XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None))
            return path;
        if (errno == ENAMETOOLONG)
            title.RemoveRight(8);
        else if (errno != EEXIST)
            break;
    }
    return {};
}

void ConversionOutput::AnnounceCompanions() const
{
    for (const auto &file : conversion_.Companions)
        channel_.SendStatus(WorkerStatus::TemporaryFile, file.Written);
}

// Tags are written before the file is moved into place, since a player may open it as soon as it appears.
bool ConversionOutput::Finish(bool writeTags)
{
    if (!IsVolumeMounted())
        return false;
    if (GetFileSize(written_) == 0)
        return Fail(
            (FileExists(written_) ? L"Encoder created an empty file '" : L"Encoder did not create file '") +
            options_.Destination + L"'");
    LogFileSize(L"before ID Tags Written", written_);
    if (!writeTags || options_.WithoutTags)
        StdReportDebug(L"Tags NOT written, zKTWriteTags = 0", channel_.Report());
    else if (!WriteTags())
        return Fail(L"Unable to tag file '" + options_.Destination + L"'");
    if (!MoveIntoPlace())
        return false;
    LogFileSize(L"core converter exit", options_.Destination);
    for (auto &file : conversion_.Companions)
        file.Written.Clear();
    written_.Clear();
    conversion_.Destination = options_.Destination;
    return IsVolumeMounted();   // if it was just removed, it may lack the end of the file
}

// Returns the file name whose extension selects the writer of the tags. The user may have typed any
// extension.
XStr ConversionOutput::FindTagFormat() const
{
    const XStr &name = options_.TagFormatFileName;
    clQxDecoder decoder;
    return !WritesFile(name) || LoadDecoderForFile(name, decoder, {})
               ? name
               : name + GetEncoderExtension(options_.Encoder);
}

bool ConversionOutput::WriteTags()
{
    channel_.SendStatus(WorkerStatus::Action,
                        L"Writing ID Tags '" + GetFileTitle(options_.Destination) + L"'");
    channel_.Print(L"Writing ID Tags: ", false);
    if (!WriteIDTags(written_, conversion_.TagData, FindTagFormat(), channel_.Report()) ||
        channel_.ForwardAndCheckErrors()) {
        NoteWriteError();
        return false;
    }
    channel_.Print(L"Done");
    return true;
}

void ConversionOutput::LogFileSize(const wchar_t *when, const XStr &path) const
{
    StdReportDebug(
        XStr::Printf(L"File Size Check (%s): %lld bytes   Filename: %s", when, GetFileSize(path), path),
        channel_.Report());
}

bool ConversionOutput::MoveIntoPlace()
{
    // A user who agreed to replace the destination also agreed to replace the files that belong to it.
    if (conversion_.Replaceable.Contains(options_.Destination))
        for (const auto &file : conversion_.Companions)
            conversion_.Replaceable.Add(file.Final);
    int number = 1;
    XStr failed;
    const auto place = [&](const XStr &path, int tried) {
        number = tried;
        std::vector<FileToPlace> files = {{written_, path}};
        for (const auto &file : conversion_.Companions)
            files.push_back({file.Written, MakeNumberedPath(file.Final, number)});
        failed = PlaceTogether(files, conversion_.Replaceable);
        return failed.IsEmpty();
    };
    const XStr &wanted = options_.Destination;
    if (options_.UsesFreeName ? TryNumberedPaths(wanted, place).IsEmpty() : !place(wanted, 1))
        return Fail(FormatPlacingError(failed));
    if (number > 1)
        UseNumberedName(number);
    return true;
}

void ConversionOutput::UseNumberedName(int number)
{
    options_.Destination = MakeNumberedPath(options_.Destination, number);
    conversion_.FinalDestination = options_.Destination;
    for (auto &file : conversion_.Companions)
        file.Final = MakeNumberedPath(file.Final, number);
    channel_.SendStatus(WorkerStatus::Output, options_.Destination);
}

// Few encoders report a full or removed disk as such. The unfinished file still takes its space.
void ConversionOutput::ReportDiskError()
{
    if (!IsVolumeMounted()) {
        (void)Fail(FormatUnmountedError(options_.Destination));
        return;
    }
    constexpr uintmax_t minAvailable = 1 << 20;   // more than any encoder writes at once
    std::error_code error;
    const XStr folder = GetParentFolder(written_);
    if (folder.IsEmpty())
        return;
    const std::filesystem::space_info space = std::filesystem::space(PathToOS(folder), error);
    // Some network volumes don't report their size.
    if (!error && space.capacity > 0 && space.available < minAvailable)
        ReportFullDisk();
    else if (hasWriteError_)   // others that failed may have deleted their unfinished files
        channel_.SendStatus(WorkerStatus::WriteError);
}

void ConversionOutput::ReportFullDisk() const
{
    const XStr folder = GetParentFolder(written_.IsEmpty() ? options_.Destination : written_);
    (void)Fail(XStr(FullDiskMessage) + L"'" + folder + L"'");
    // The parent must know before the unfinished file is deleted, since other workers then find free space.
    (void)channel_.ForwardAndCheckErrors();
}
