/*
 * Tests creating and listing folders, the life of temporary files and folders, and a mutex shared
 * by processes. The temporary folder is steered by the environment variables TMPDIR and
 * XTempFolderScope_Location, which each test sets for its own duration. A child that removes the
 * second variable behaves like an independently started program, while code that inherits it
 * shares the folder of its parent.
 */
#include "core/files/folders.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/process/process_mutex.h"
#include "support/child.h"
#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

namespace
{

// Folders get a slash at the end, so one list shows both the names and what IsDirectory reported.
std::vector<std::string> Find(const wchar_t *pattern, std::wstring_view folder)
{
    std::vector<std::string> found;
    for (XFindFile entry(pattern, folder); entry.FindNext();)
        found.push_back(PathToOS(GetFileName(entry)) + (entry.IsDirectory() ? "/" : ""));
    return found;
}

}   // namespace

TEST(Folders, AreCreatedWithParentsButNotForMissingVolumes)
{
    const ScratchFolder folder;
    folder.Write("file", {});
    EXPECT_TRUE(CreateFolderPath(PathFromOS(folder / "a//b/c/"), 0700));
    EXPECT_EQ(folder.Run("stat -c %a a/b/c"), "700\n");
    EXPECT_FALSE(CreateFolderPath(PathFromOS(folder / "file")));
    EXPECT_FALSE(CreateFolderPath(L""));
    // If a disk is not mounted, creating its folder below /mnt would send the files to the system
    // disk unnoticed. So the call must fail and leave no folder behind.
    EXPECT_FALSE(CreateFolderPath(L"/mnt/no-such-volume/Music"));
    EXPECT_FALSE(FileExists(L"/mnt/no-such-volume"));
}

TEST(FindFile, ListsWhatMatches)
{
    const ScratchFolder folder;
    folder.Run("touch a.txt b && mkdir c && ln -s c link && ln -s nowhere broken");
    const XStr path = PathFromOS(folder / "");
    // A link to a folder is listed as a folder, and the broken link is left out. The extra slashes
    // after the path must do no harm.
    EXPECT_THAT(Find(L"*.*", path + L"//"), UnorderedElementsAre("a.txt", "b", "c/", "link/"));
    EXPECT_THAT(Find(L"*.TXT", path), ElementsAre("a.txt"));
    EXPECT_THAT(Find(L"*.*", path + L"missing"), IsEmpty());
    EXPECT_THAT(Find(L"*.*", L"/"), testing::Contains("tmp/"));
    // An empty pattern looks up the path itself instead of its contents.
    XFindFile itself(L"", path), missing(L"", path + L"missing");
    EXPECT_TRUE(itself.FindNext() && itself.IsDirectory());
    EXPECT_FALSE(missing.FindNext());
}

TEST(TempFolder, ContainsFilesUntilTheirObjectsAreDestroyed)
{
    const ScratchFolder folder;
    const EnvironmentChange place("XTempFolderScope_Location", (folder / "").c_str());
    XStr kept;
    {
        const XTempFile file("abc", ".wav");
        const XTempFolder inner("batch");
        EXPECT_THAT(PathToOS(file), MatchesRegex((folder / "abc-XTempFile-[0-9A-F]+-[0-9]+.wav")));
        EXPECT_TRUE(FileExists(file) && IsFolder(inner) && inner.EndsWith(L"/"));
        EXPECT_EQ(folder.Run("stat -c %a abc*"), "600\n");   // the folder may be accessible to all users
        // Gives the folder some content, so its removal at the end of the block has to include the
        // files in it.
        XFile().Create(inner + L"file");
        // The unnamed XTempFile is destroyed at the end of this statement together with its file,
        // so "other" gets an unused name and creates the file only in the next line.
        XTempFileNoCreate other(XTempFile().Text());
        XFile().Create(other);
        kept = other;
        other.Keep();
    }
    // Everything else was deleted at the end of the block. Only the file released by Keep is left.
    EXPECT_THAT(Find(L"*.*", GetTempFolder()), ElementsAre(PathToOS(GetFileName(kept))));
    const EnvironmentChange nowhere("XTempFolderScope_Location", (folder / "missing").c_str());
    // If no file can be created, the object reports this by an empty path.
    EXPECT_TRUE(XTempFile().IsEmpty());
}

TEST(TempFolder, BelongsToOneApplication)
{
    const ScratchFolder folder;
    const EnvironmentChange place("TMPDIR", (folder / "").c_str());
    const EnvironmentChange none("XTempFolderScope_Location", nullptr);
    folder.Run("mkdir -m 0777 App-temp");   // another user may create it like this
    {
        const XTempFolderScope first(L"App");
        // The existing "App-temp" is open to all users and therefore not used, so the numbering
        // moves on to 1.
        EXPECT_EQ(PathToOS(GetTempFolder()), folder / "App-temp-1/");
        const XTempFolderScope worker(L"App");   // uses the inherited folder
        EXPECT_EQ(PathToOS(GetTempFolder()), folder / "App-temp-1/");
        EXPECT_TRUE(RunInChild([&] {
            // Without the variable the child does not inherit the folder. It finds "App-temp-1" in
            // use by its parent and has to take number 2.
            unsetenv("XTempFolderScope_Location");
            const XTempFolderScope second(L"App");
            return PathToOS(GetTempFolder()) == folder / "App-temp-2/";
        }));
        const XTempFolderScope nested(L"App", true);
        EXPECT_EQ(PathToOS(GetTempFolder()), folder / "App-temp-1/App-temp/");
        XFile().Create(GetTempFolder() + L"file");
    }
    // As the scopes end, in reverse order, the previous location applies again and the folder is
    // deleted with the file left in it.
    EXPECT_EQ(PathToOS(GetTempFolder()), folder / "");
    EXPECT_FALSE(std::filesystem::exists(folder / "App-temp-1"));

    // Exits without deleting the folder.
    EXPECT_TRUE(RunInChild([] { return new XTempFolderScope(L"App"); }));
    EXPECT_TRUE(std::filesystem::exists(folder / "App-temp-1"));
    const XTempFolderScope heir(L"App");
    // The child that owned this folder has ended, so the next scope takes it over instead of going
    // on to number 2.
    EXPECT_EQ(PathToOS(GetTempFolder()), folder / "App-temp-1/");
}

TEST(TempFolder, IsCreatedAgainAfterTheSystemDeletedIt)
{
    const ScratchFolder folder;
    const EnvironmentChange place("TMPDIR", (folder / "").c_str());
    const EnvironmentChange none("XTempFolderScope_Location", nullptr);
    const XTempFolderScope application(L"App"), nested(L"Inner", true);
    folder.Run("rm -r App-temp");
    // GetTempFolder has to restore the outer and the inner folder before a file can be created in
    // them.
    EXPECT_TRUE(XFile().Create(GetTempFolder() + L"file"));
    EXPECT_EQ(PathToOS(GetTempFolder()), folder / "App-temp/Inner-temp/");
    EXPECT_TRUE(RunInChild([&] {
        unsetenv("XTempFolderScope_Location");
        const XTempFolderScope other(L"App");
        // The recreated folder must still count as taken, otherwise two processes would share
        // "App-temp".
        return PathToOS(GetTempFolder()) == folder / "App-temp-1/";
    }));
}

TEST(TempFolder, IsPrivateByDefault)
{
    const EnvironmentChange place("TMPDIR", nullptr), none("XTempFolderScope_Location", nullptr);
    struct stat status;
    // With a slash at the end, lstat would follow a link and describe its target, so the slash is
    // removed first.
    ASSERT_EQ(lstat(PathToOS(RemoveTrailingSlashes(GetTempFolder())).c_str(), &status), 0);
    EXPECT_TRUE(S_ISDIR(status.st_mode));
    EXPECT_EQ(status.st_uid, geteuid());
    EXPECT_EQ(status.st_mode & 0777, 0700u);
}

TEST(ProcessMutex, WorksIfTheRuntimeFolderIsUnusable)
{
    const ScratchFolder folder;
    folder.Run("mkdir xmutex-counter");
    const EnvironmentChange place("XDG_RUNTIME_DIR", (folder / "").c_str());
    folder.Write("count", {0, 0});
    // Reads, increases and writes a number without locking the file, so only the mutex keeps two
    // processes from overwriting each other's result.
    const auto count = [&] {
        for (int i = 0; i < 500; ++i) {
            XProcessMutex mutex(L"counter");
            const XProcessMutex::Guard guard(mutex);
            XFile file;
            uint16_t number;
            if (!file.Open(PathFromOS(folder / "count"), XFile::Access::ReadWrite,
                           XFile::Disposition::OpenExisting, XFile::Locking::None) ||
                !file.ReadAt(0, &number, 2) || !file.WriteAt(0, &++number, 2))
                return false;
        }
        return true;
    };
    EXPECT_TRUE(RunInChild([&] {
        const pid_t other = fork();
        const bool success = count();
        // The inner process must end here, or it would go on running the test code a second time.
        if (other == 0)
            _exit(success ? 0 : 1);
        int status;
        return success && waitpid(other, &status, 0) == other && status == 0;
    }));
    // Two processes add 500 each. The sum 1000 is stored with its low byte first, as 232 and 3.
    EXPECT_THAT(folder.Read("count"), ElementsAre(1000 % 256, 1000 / 256));

    XProcessMutex impossible(L"no/folder");
    EXPECT_FALSE(XProcessMutex::Guard(impossible).IsHeld());
    EXPECT_EQ(errno, ENOENT);
}
