#include "engine/worker/conversion_output.h"

#include "core/files/creation_error.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/worker/tag_assembly.h"

#include <algorithm>
#include <filesystem>

#include <fcntl.h>
#include <unistd.h>

namespace
{

// A complete file that is to be moved into place.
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

// Keeps the file that an output is about to replace under a second name, so that it can be restored.
class ReplacedFile
{
public:
    explicit ReplacedFile(const OutputFile &output) : output_(output)
    {
        if (!output.Replaces)
            return;
        const XStr name = CreateFileBeside(output.Final);
        // A hard link costs nothing, but not every file system supports them.
        if (DeleteFile(name) && (linkat(AT_FDCWD, PathToOS(output.Final).c_str(), AT_FDCWD,
                                        PathToOS(name).c_str(), AT_SYMLINK_FOLLOW) == 0 ||
                                 CopyFile(output.Final, name, true)))
            secondName_.Assign(name);
    }
    void Restore() const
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

// Moves files that belong together into place, all or none. Everything that can fail for one of them is done
// before the first is moved, and if another can't follow, the first is moved back. Returns the file that
// failed, with errno.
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
        first.Restore();
    errno = error;
    return &*failed;
}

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
    for (const auto &file : fluid_.Companions)
        DeleteFile(file.Written);
}

bool ConversionOutput::Fail(std::wstring_view message) const
{
    StdReportError(message, channel_.Report(), "QxCoreConverter");
    return false;
}

bool ConversionOutput::Create()
{
    const XStr folder = GetParentFolder(options_.Destination);
    if (!CreateFolderPath(folder))
        return Fail(L"Error: Unable to create output folder '" + folder + L"' : " +
                    GetCreationErrorText(folder));
    const auto createElsewhere = [this] {
        return options_.CreateTemporaryFile(L"wtf", ExtensionOf(options_.Destination), 0666);
    };
    // From such a folder, a music library imports each new file at once, even an unfinished one.
    written_ = IsInITunesAutoAddFolder(options_.Destination) ? createElsewhere()
                                                             : CreateBeside(options_.Destination);
    // Some network folders refuse to open a new file again.
    if (!written_.IsEmpty() && !CanBeRewritten(written_) && DeleteFile(written_))
        written_ = createElsewhere();
    if (written_.IsEmpty())
        return Fail(L"Error: Unable to create a file in '" + folder + L"' : " +
                    GetCreationErrorText(options_.Destination));
    fluid_.Destination = written_;
    AnnounceUnfinished(written_);
    return true;
}

// "song.mp3" is written as "song.mp3.tmp.mp3", since programs recognise the format by the extension.
XStr ConversionOutput::CreateBeside(const XStr &destination) const
{
    constexpr int maxAttempts = 1000;
    const XStr extension = ExtensionOf(destination);
    XStr name = GetFileName(destination);
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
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

// The parent process removes the file if this one is killed.
void ConversionOutput::AnnounceUnfinished(const XStr &path) const
{
    // A status line can't contain a line break, so the parent would remove another file.
    if (!path.Contains(L"\r") && !path.Contains(L"\n"))
        channel_.SendStatus(L"Writing: " + path);
}

void ConversionOutput::AnnounceCompanions() const
{
    for (const auto &file : fluid_.Companions)
        AnnounceUnfinished(file.Written);
}

// Tags are written before the file is moved into place, since a player may open it as soon as it appears.
bool ConversionOutput::Finish(bool writeTags)
{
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
    for (auto &file : fluid_.Companions)
        file.Written.Clear();
    written_.Clear();
    fluid_.Destination = options_.Destination;
    return true;
}

bool ConversionOutput::WriteTags() const
{
    channel_.SendStatus(L"Action: Writing ID Tags '" + GetFileTitle(options_.Destination) + L"'");
    channel_.Print(L"Writing ID Tags: ", false);
    if (!WriteIDTags(written_, fluid_.TagData, options_.TagFormatFileName, channel_.Report()) ||
        channel_.ForwardAndCheckErrors())
        return false;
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
    if (fluid_.Replaceable.Contains(options_.Destination))
        for (const auto &file : fluid_.Companions)
            fluid_.Replaceable.Add(file.Final);
    constexpr int maxNumber = 10000;
    for (int number = 1; number <= maxNumber; ++number) {
        std::vector<OutputFile> files = {{{written_, MakeNumberedPath(options_.Destination, number)}}};
        for (const auto &file : fluid_.Companions)
            files.push_back({{file.Written, MakeNumberedPath(file.Final, number)}});
        if (const OutputFile *const failed = PlaceTogether(files, fluid_.Replaceable); !failed) {
            if (number > 1)
                UseNumberedName(number);
            return true;
        } else if (errno != EEXIST || !options_.UsesFreeName) {
            return Fail(FormatPlacingError(failed->Final));
        }
    }
    return false;
}

void ConversionOutput::UseNumberedName(int number)
{
    options_.Destination = MakeNumberedPath(options_.Destination, number);
    fluid_.FinalDestination = options_.Destination;
    for (auto &file : fluid_.Companions)
        file.Final = MakeNumberedPath(file.Final, number);
    channel_.SendStatus(L"FileName: " + options_.Destination);
}

// Few encoders report a full disk as such. The unfinished file still takes its space.
void ConversionOutput::ReportFullDisk() const
{
    constexpr uintmax_t minAvailable = 1 << 20;   // more than any encoder writes at once
    std::error_code error;
    const XStr folder = GetParentFolder(written_);
    if (!folder.IsEmpty() && std::filesystem::space(PathToOS(folder), error).available < minAvailable &&
        !error)
        (void)Fail(L"The disk is full: '" + folder + L"'");
}
