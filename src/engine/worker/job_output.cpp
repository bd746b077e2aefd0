// Where the output is written, and how it gets to its place.

#include "engine/worker/job.h"

#include "core/files/creation_error.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/worker/tag_assembly.h"

#include <algorithm>

#include <fcntl.h>
#include <unistd.h>

namespace
{

// A finished file on its way to its place.
struct OutputFile : STQxEncoderFluid::Companion {
    bool Prepare()
    {
        Replaces = FileExists(Final);
        return !Replaces || Written.IsEmpty() || PrepareReplacement(Written, Final);
    }
    bool Place(const ReplaceableFiles &replaceable) const
    {
        if (!Written.IsEmpty())
            return PlacePreparedFile(Written, Final, replaceable);
        if (Replaces && !replaceable.Contains(Final)) {
            errno = EEXIST;
            return false;
        }
        return !Replaces || DeleteFile(Final);
    }

    bool Replaces = false;
};

// Keeps the file that an output is about to replace under a second name, so that it can be brought back.
class ReplacedFile
{
public:
    explicit ReplacedFile(const OutputFile &output) : output_(output)
    {
        if (!output.Replaces)
            return;
        const XStr name = CreateFileBeside(output.Final);
        // A second name costs nothing, but not every file system has them.
        if (DeleteFile(name) && (linkat(AT_FDCWD, PathToOS(output.Final).c_str(), AT_FDCWD,
                                        PathToOS(name).c_str(), AT_SYMLINK_FOLLOW) == 0 ||
                                 CopyFile(output.Final, name, true)))
            secondName_.Assign(name);
    }
    void BringBack() const
    {
        ReplaceableFiles ownOutput;
        ownOutput.Add(output_.Final);
        if (!output_.Replaces)
            DeleteFile(output_.Final);
        else if (!secondName_.IsEmpty())
            (void)PlacePreparedFile(secondName_, output_.Final, ownOutput);
    }

private:
    const OutputFile &output_;
    XTempFileNoCreate secondName_;
};

// What belongs together stays together: the first file takes its place only when all that can still fail for
// any of them is done, and gives it back when another can't follow. Returns the file that failed, with errno.
const OutputFile *PlaceTogether(std::vector<OutputFile> &files, const ReplaceableFiles &replaceable)
{
    const auto place = [&](const OutputFile &file) { return file.Place(replaceable); };
    auto failed = std::ranges::find_if_not(files, &OutputFile::Prepare);
    if (failed != files.end())
        return &*failed;
    if (files.size() == 1)
        return place(files[0]) ? nullptr : &files[0];
    const ReplacedFile first(files[0]);
    failed = std::ranges::find_if_not(files, place);
    if (failed == files.end())
        return nullptr;
    const int error = errno;
    if (failed != files.begin())
        first.BringBack();
    errno = error;
    return &*failed;
}

XStr ExtensionOf(const XStr &path)
{
    const XStr extension = GetFileExtension(path);
    return extension == L"." ? XStr() : extension;
}

}   // namespace

bool clCoreConverterJob::WritesNoFile() const
{
    return GetFileExtension(options_.Destination).Equals(NoFileExtension, true);
}

// An old file stays what it is until the new one is complete, and a new name never shows half a file.
bool clCoreConverterJob::PlaceOutput()
{
    fluid_.Destination = options_.Destination;
    if (WritesNoFile())
        return true;
    const XStr folder = GetParentFolder(options_.Destination);
    if (!CreateFolderPath(folder))
        return Fail(L"Error: Unable to create output folder '" + folder + L"' : " +
                    GetCreationErrorText(folder));
    // Whatever appears in that folder is taken away at once.
    const auto createElsewhere = [this] {
        return CreateTemporaryFile(L"wtf", ExtensionOf(options_.Destination), 0666);
    };
    written_ = IsInITunesAutoAddFolder(options_.Destination) ? createElsewhere()
                                                             : CreateOutputBeside(options_.Destination);
    if (!written_.IsEmpty() && !CanBeRewritten(written_) && DeleteFile(written_))
        written_ = createElsewhere();
    if (written_.IsEmpty())
        return Fail(L"Error: Unable to create a file in '" + folder + L"' : " +
                    GetCreationErrorText(options_.Destination));
    fluid_.Destination = written_;
    AnnounceUnfinished(written_);
    return true;
}

// "song.mp3" is written as "song.mp3.tmp.mp3": programs tell the format by the extension.
XStr clCoreConverterJob::CreateOutputBeside(const XStr &destination)
{
    const XStr extension = ExtensionOf(destination);
    XStr name = GetFileName(destination);
    for (int attempt = 0; attempt < 1000; ++attempt) {
        const XStr path = GetParentFolder(destination) + name + L".tmp" +
                          (attempt ? L"-" + MakeUniqueTag() : XStr()) + extension;
        if (XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None))
            return path;
        if (errno == ENAMETOOLONG)
            name.RemoveRight(8);
        else if (errno != EEXIST)
            break;
    }
    return {};
}

// For whole decoded files: in the folder that the options name, else on a disk.
XStr clCoreConverterJob::CreateTemporaryFile(const wchar_t *prefix, const XStr &extension, int mode)
{
    XStr folder = options_.TemporaryFolder;
    if (folder.IsEmpty() || !CreateFolderPath(folder))
        folder = GetLargeTempFolder();
    const XStr path = XStr::Printf(L"%s%s-%s.tmp%s", folder, prefix, MakeUniqueTag(), extension);
    XFile file;
    return file.Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None,
                     true, mode)
               ? path
               : XStr();
}

// Whoever started us removes it when we no longer can.
void clCoreConverterJob::AnnounceUnfinished(const XStr &path)
{
    if (!path.Contains(L"\r") && !path.Contains(L"\n"))
        channel_.SendStatus(L"Writing: " + path);
}

// Tags go in before the file takes its place: a player may open it the moment it appears.
void clCoreConverterJob::FinishOutput()
{
    if (HasFailed() || WritesNoFile())
        return;
    const auto fail = [&](const wchar_t *what) { Fail(what + options_.Destination + L"'"); };
    if (!hadAudio_) {   // a file that was cut off behind its header
        Fail(L"No audio received from '" + options_.Source + L"'");
        return;
    }
    if (fluid_.DropsOutput)
        return;
    if (!encodedAudio_) {
        Fail(L"The effects leave no audio of '" + options_.Source + L"'");
        return;
    }
    if (GetFileSize(written_) == 0)
        return fail(FileExists(written_) ? L"Encoder created an empty file '"
                                         : L"Encoder did not create file '");
    LogFileSize(L"before ID Tags Written", written_);
    if (writeTags_ && options_.WriteTags) {
        channel_.SendStatus(L"Action: Writing ID Tags '" + GetFileTitle(options_.Destination) + L"'");
        channel_.Print(L"Writing ID Tags: ", false);
        if (!WriteIDTags(written_, fluid_.TagData, options_.TagLoadName, channel_.Report()) || HasFailed())
            return fail(L"Unable to tag file '");
        channel_.Print(L"Done");
    } else {
        StdReportDebug(L"Tags NOT written, zKTWriteTags = 0", channel_.Report());
    }
    if (!PlaceFiles())
        return;
    LogFileSize(L"core converter exit", options_.Destination);
    for (auto &file : fluid_.Companions)
        file.Written.Clear();
    written_.Clear();
    fluid_.Destination = options_.Destination;
}

// What was written goes with this object. No effect hears of the end of a conversion that has no output.
void clCoreConverterJob::DropOutput()
{
    channel_.SendStatus(L"TakenAway: " + options_.Destination);
}

void clCoreConverterJob::LogFileSize(const wchar_t *when, const XStr &path) const
{
    StdReportDebug(
        XStr::Printf(L"File Size Check (%s): %lld bytes   Filename: %s", when, GetFileSize(path), path),
        channel_.Report());
}

bool clCoreConverterJob::PlaceFiles()
{
    if (fluid_.Replaceable.Contains(options_.Destination))
        for (const auto &file : fluid_.Companions)
            fluid_.Replaceable.Add(file.Final);   // the old pair is one recording, as the new one is
    constexpr int maxNumber = 10000;
    for (int number = 1; number <= maxNumber; ++number) {
        std::vector<OutputFile> files = {{{written_, MakeNumberedPath(options_.Destination, number)}}};
        for (const auto &file : fluid_.Companions)
            files.push_back({{file.Written, MakeNumberedPath(file.Final, number)}});
        if (const OutputFile *const failed = PlaceTogether(files, fluid_.Replaceable); !failed) {
            if (number > 1)
                UseFreeName(number);
            return true;
        } else if (errno != EEXIST || !options_.TakesFreeName) {
            return Fail(FormatPlacingError(failed->Final));
        }
    }
    return false;
}

void clCoreConverterJob::UseFreeName(int number)
{
    options_.Destination = MakeNumberedPath(options_.Destination, number);
    fluid_.FinalDestination = options_.Destination;
    for (auto &file : fluid_.Companions)
        file.Final = MakeNumberedPath(file.Final, number);
    channel_.SendStatus(L"FileName: " + options_.Destination);
}
