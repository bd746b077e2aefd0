/*
 * Exercises replacing, moving, copying and deleting files on a real file system, with success
 * judged by what is left there. A typical test fills a ScratchFolder, runs one operation, then
 * compares contents, errno and the full directory listing, so that a forgotten temporary file
 * shows up as an extra name. Failures are provoked by closed permissions, killed processes, full
 * disks, size limits and cancellation. Steps that change the state of a process, such as its
 * privileges or limits, run in a child so that the later checks are not affected.
 */
#include "core/files/file_moves.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/threads/abort.h"
#include "support/child.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace
{

XMem Bytes(size_t size, char c)
{
    return XMem(size, static_cast<uint8_t>(c));
}

// Hidden entries are listed too, and a broken link counts as a name, so a comparison with this
// list also proves that nothing else was left behind.
std::vector<std::string> Names(const std::string &folder)
{
    std::vector<std::string> names;
    for (const auto &entry : std::filesystem::directory_iterator(folder))
        names.push_back(entry.path().filename());
    // The iterator returns entries in no defined order, but ElementsAre compares them in sequence.
    std::ranges::sort(names);
    return names;
}

}   // namespace

TEST(ReplaceFile, PreservesModeOwnerAndAttributes)
{
    const ScratchFolder folder;
    folder.Write("song", Bytes(10, 'a'));
    const std::string path = folder / "song";
    // An access control list: user::rw-, user:1234:r--, group::r--, mask::r--, other::---
    const uint8_t list[] = {2, 0,    0,    0,    1,    0,    6,    0, 0xFF, 0xFF, 0xFF, 0xFF, 2,    0,    4,
                            0, 0xD2, 4,    0,    0,    4,    0,    4, 0,    0xFF, 0xFF, 0xFF, 0xFF, 0x10, 0,
                            4, 0,    0xFF, 0xFF, 0xFF, 0xFF, 0x20, 0, 0,    0,    0xFF, 0xFF, 0xFF, 0xFF};
    // Each of these three steps may be refused, by the file system or for lack of privileges. The
    // results are remembered, and only what could be set is expected to survive.
    const bool hasAttributes = setxattr(path.c_str(), "user.rating", "5", 1, 0) == 0;
    const bool hasLists = setxattr(path.c_str(), "system.posix_acl_access", list, sizeof list, 0) == 0;
    const bool canGiveAway = chown(path.c_str(), 1234, 5678) == 0;
    struct stat before, after;
    // Read after the access control list and the owner are set, because both calls can change what
    // stat reports.
    ASSERT_EQ(stat(path.c_str(), &before), 0);
    // The target is relative to the folder of the link. Replacing through the link must change
    // "song" and keep the link itself.
    std::filesystem::create_symlink("song", folder / "link");

    ASSERT_TRUE(ReplaceFile(PathFromOS(folder / "link"), [](XFile &file) { return file.Write("new", 3); }));

    EXPECT_THAT(folder.Read("song"), ElementsAre('n', 'e', 'w'));
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));
    ASSERT_EQ(stat(path.c_str(), &after), 0);
    EXPECT_EQ(after.st_mode, before.st_mode);
    char value[100];
    // getxattr returns the length of the value, which is 1 for "5", or -1 if the attribute does
    // not exist.
    EXPECT_EQ(getxattr(path.c_str(), "user.rating", value, sizeof value), hasAttributes ? 1 : -1);
    if (hasLists) {
        ASSERT_EQ(getxattr(path.c_str(), "system.posix_acl_access", value, sizeof value),
                  ssize_t(sizeof list));
        EXPECT_EQ(std::memcmp(value, list, sizeof list), 0);
    }
    if (canGiveAway) {
        EXPECT_EQ(after.st_uid, 1234u);
        EXPECT_EQ(after.st_gid, 5678u);
    }
    EXPECT_THAT(Names(folder / ""), ElementsAre("link", "song"));
}

TEST(ReplaceFile, CreatesMissingFilesWithTheGivenMode)
{
    const ScratchFolder folder;
    // The target does not exist yet, so the new file must appear as "later" and not in place of
    // the link.
    std::filesystem::create_symlink("later", folder / "link");
    ASSERT_TRUE(ReplaceFile(
        PathFromOS(folder / "link"), [](XFile &) { return true; }, 0600));
    struct stat status;
    // lstat does not follow links, so this describes the entry "later" itself. The callback wrote
    // nothing, yet its success is enough to create the file.
    ASSERT_EQ(lstat((folder / "later").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(ReplaceFile, KeepsTheOldFileAfterAnyFailure)
{
    const ScratchFolder folder;
    folder.Write("old", Bytes(10, 'a'));
    const XStr old = PathFromOS(folder / "old");
    // The data is written before the callback reports failure, so this covers a replacement that
    // is given up halfway.
    EXPECT_FALSE(ReplaceFile(old, [](XFile &file) { return file.Write("new", 3) && false; }));
    // An exception from the callback must reach the caller, and the old file must survive it like
    // any other failure.
    EXPECT_THROW((void)ReplaceFile(old, [](XFile &) -> bool { throw std::runtime_error("user abort"); }),
                 std::runtime_error);
    EXPECT_FALSE(ReplaceFile(PathFromOS(folder / ""), [](XFile &) { return true; }));
    // With root privileges, renaming a new file over /dev/null would succeed and destroy the
    // device for the whole system, so anything but a regular file must be refused.
    EXPECT_FALSE(ReplaceFile(L"/dev/null", [](XFile &) { return true; }));
    EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
    // The link points to itself, so resolving it has no end and must be reported as a failure.
    std::filesystem::create_symlink("circle", folder / "circle");
    EXPECT_FALSE(ReplaceFile(PathFromOS(folder / "circle"), [](XFile &) { return true; }));
    EXPECT_EQ(folder.Read("old"), Bytes(10, 'a'));
    EXPECT_THAT(Names(folder / ""), ElementsAre("circle", "old"));
}

TEST(ReplaceFile, RespectsPermissions)
{
    const ScratchFolder folder;
    std::filesystem::create_directory(folder / "closed");
    folder.Write("closed/open", Bytes(10, 'a'));
    folder.Write("protected", Bytes(10, 'a'));
    chmod((folder / "closed/open").c_str(), 0666);
    // Closed only after the file in it was written. "closed/open" is then a writable file in a
    // folder that accepts no new entries, while "protected" is a read-only file in an open folder.
    chmod((folder / "closed").c_str(), 0555);
    chmod((folder / "protected").c_str(), 0444);
    // Everyone may create and rename files here, so for "protected" the refusal has to come from
    // the mode of the file, which a plain rename would ignore.
    chmod((folder / "").c_str(), 0777);
    for (const char *name : {"closed/open", "protected"}) {
        // Root passes permission checks regardless of the mode, so privileges are dropped first.
        // This happens in a child because the test itself still needs them.
        EXPECT_TRUE(RunInChild([&] {
            DropRootPrivileges();
            return !XFile::WriteFileAtomic(PathFromOS(folder / name), "new", 3) && errno == EACCES;
        })) << name;
        EXPECT_EQ(folder.Read(name), Bytes(10, 'a'));
    }
    EXPECT_THAT(Names(folder / ""), ElementsAre("closed", "protected"));
    // Without write permission on the folder, a process without root privileges could not delete
    // the file in it.
    chmod((folder / "closed").c_str(), 0755);
}

TEST(ReplaceFile, LeavesTheOldOrTheNewFileWhenKilled)
{
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "settings");
    // The file has its full size before the first round, so the size check holds even if a child
    // is killed before it replaced anything.
    ASSERT_TRUE(WriteBytes(path, Bytes(100000, 'a')));
    for (int round = 0; round < 20; ++round) {
        const pid_t child = fork();
        if (child == 0)
            for (char c = 'a';; c = c == 'z' ? 'a' : c + 1)
                (void)XFile::WriteFileAtomic(path, Bytes(100000, c).data(), 100000);
        // The delay grows from 3000 to 3000 + 997 * 19 = 21943 microseconds, so that the kills hit
        // different moments of the replacement.
        usleep(3000 + 997 * round);
        kill(child, SIGKILL);
        // Once the child is reaped, it can no longer change the file while it is being read.
        waitpid(child, nullptr, 0);
        const XMem bytes = ReadBytes(path);
        ASSERT_EQ(bytes.size(), 100000u);
        // Each version consists of one repeated letter, so a mixture of two versions differs from
        // its own first byte somewhere.
        ASSERT_EQ(bytes, Bytes(100000, static_cast<char>(bytes[0])));
    }
}

// If the disk is full, each operation must return false, keep the old file and leave no new one.
TEST(FullDisk, LosesNoFile)
{
    const XMem old = Bytes(100000, 'a');
    // Each operation gets the path of a large file on another volume and the path of the file at
    // risk. Some of them ignore the first. The last two change the open file in place, so its old
    // bytes must survive without a second copy.
    const std::map<std::string, std::function<bool(XStr, XStr)>> operations = {
        {"replace",
         [](XStr, XStr path) { return XFile::WriteFileAtomic(path, Bytes(150000, 'b').data(), 150000); }},
        {"copy", [](XStr big, XStr path) { return CopyFile(big, path, false); }},
        {"rename", [](XStr big, XStr path) { return RenameFile(big, path); }},
        {"shift",
         [](XStr, XStr path) {
             XFile file;
             return file.OpenUpdateMedia(path) && file.ShiftData(10, 120000, true);
         }},
        {"reserve",
         [](XStr, XStr path) {
             XFile file;
             return file.OpenUpdateMedia(path) && file.Reserve(250000);
         }},
    };
    const ScratchFolder folder;
    const XStr big = PathFromOS(folder / "big");
    ASSERT_TRUE(WriteBytes(big, Bytes(150000, 'c')));
    const SmallDisk disk;
    for (const auto &[name, operation] : operations) {
        SCOPED_TRACE(name);
        // Without the small disk, only the file size limit below is tested.
        if (disk.IsMounted()) {
            // Both files are written anew for each operation, so each one starts from the same
            // contents and the same free space.
            ASSERT_TRUE(WriteBytes(disk / "old", old) && WriteBytes(disk / "other", Bytes(50000, 'd')));
            EXPECT_FALSE(operation(big, disk / "old"));
            // Checked before the next file access, which could overwrite errno.
            EXPECT_EQ(errno, ENOSPC);
            EXPECT_EQ(ReadBytes(disk / "old"), old);
            EXPECT_THAT(Names(disk.Path()), ElementsAre("old", "other"));
        }
        if (name == "rename" || name == "reserve")   // these two write no data within one volume
            continue;
        folder.Write("old", old);
        // The explicit capture is there because C++17 does not let lambdas capture structured
        // bindings, and some compilers kept this restriction. The child keeps the size limit away
        // from the test.
        EXPECT_TRUE(RunInChild([&, &operation = operation] {
            // The limit lies between the 100000 bytes of the old file and the 150000 of the new
            // one, so writing starts normally and fails on the way.
            LimitFileSize(120000);
            return !operation(big, PathFromOS(folder / "old")) && errno == EFBIG;
        }));
        EXPECT_EQ(folder.Read("old"), old);
        EXPECT_THAT(Names(folder / ""), ElementsAre("big", "old"));
    }
    // A failed rename to the small disk must not have deleted its source either.
    EXPECT_EQ(ReadBytes(big), Bytes(150000, 'c'));
}

TEST(Move, PreservesAttributesOnOtherVolumes)
{
    // Within one volume, a rename keeps the attributes by itself. Between two volumes the file has
    // to be copied, and each attribute must be carried over explicitly.
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "only the administrator can mount a volume";
    const ScratchFolder folder;
    folder.Write("song", Bytes(1000, 'a'));
    chmod((folder / "song").c_str(), 0640);
    // Access time first, then modification time. The 7 nanoseconds would be lost if the copy
    // rounded to microseconds or seconds.
    const timespec times[2] = {{1000, 5}, {2000, 7}};
    utimensat(AT_FDCWD, (folder / "song").c_str(), times, 0);
    // The link leads nowhere, so moving it can only work if the link is recreated instead of its
    // target being read.
    std::filesystem::create_symlink("nowhere", folder / "link");

    EXPECT_TRUE(MoveFile(PathFromOS(folder / "song"), disk / "song"));
    EXPECT_TRUE(RenameFile(PathFromOS(folder / "link"), disk / "link"));
    EXPECT_THAT(Names(folder / ""), ElementsAre());
    EXPECT_EQ(ReadBytes(disk / "song"), Bytes(1000, 'a'));
    EXPECT_EQ(std::filesystem::read_symlink(PathToOS(disk / "link")), "nowhere");
    struct stat status;
    ASSERT_EQ(stat(PathToOS(disk / "song").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    EXPECT_EQ(status.st_mtim.tv_sec, 2000);
    EXPECT_EQ(status.st_mtim.tv_nsec, 7);

    // Now the target exists. The move must fail before it touches either file, although it cannot
    // rely on a rename within one volume.
    folder.Write("song", Bytes(1000, 'b'));
    EXPECT_FALSE(MoveFile(PathFromOS(folder / "song"), disk / "song"));
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(folder.Read("song"), Bytes(1000, 'b'));
    EXPECT_EQ(ReadBytes(disk / "song"), Bytes(1000, 'a'));
}

TEST(Move, RefusesAnExistingTarget)
{
    const ScratchFolder folder;
    const XStr a = PathFromOS(folder / "a"), b = PathFromOS(folder / "b");
    folder.Write("a", Bytes(1, 'a'));
    folder.Write("b", Bytes(1, 'b'));
    EXPECT_FALSE(MoveFile(a, b));
    EXPECT_FALSE(CopyFile(a, b, true));
    EXPECT_EQ(folder.Read("b"), Bytes(1, 'b'));
    // The target stays in place, so the retries end when the 50 milliseconds are over, with an
    // error that differs from a plain refusal.
    EXPECT_FALSE(MoveFileWithRetry(a, b, false, 50));
    EXPECT_EQ(errno, ETIMEDOUT);
    XEvent abort;
    ASSERT_TRUE(abort.Open());
    // Set before the call, so the wait of 60000 must end early with ECANCELED instead of holding
    // up the test.
    abort.Set();
    EXPECT_FALSE(MoveFileWithRetry(a, b, false, 60000, &abort));
    EXPECT_EQ(errno, ECANCELED);
    // With replacing allowed, one attempt is made even if the waiting time is 0. It also needs "a"
    // to have survived the refused calls above.
    EXPECT_TRUE(MoveFileWithRetry(a, b, true, 0));
    EXPECT_EQ(folder.Read("b"), Bytes(1, 'a'));
    EXPECT_THAT(Names(folder / ""), ElementsAre("b"));
}

TEST(Copy, LeavesNothingWhenItIsCancelled)
{
    const ScratchFolder folder;
    folder.Write("a", Bytes(1000, 'a'));
    KL::aborter aborter;
    // CopyFile gets no aborter as an argument. It has to find this one through the scope, and it
    // must remove its unfinished target before the exception leaves it.
    const KL::abortScope scope(aborter);
    aborter.set();
    EXPECT_THROW((void)CopyFile(PathFromOS(folder / "a"), PathFromOS(folder / "b"), true), KL::user_abort);
    EXPECT_THAT(Names(folder / ""), ElementsAre("a"));
}

TEST(Folders, MovingAndDeletingDoNotFollowLinks)
{
    const ScratchFolder folder;
    // Both links lead to "outside" at first. A move that followed them would copy "precious" or
    // take it away.
    folder.Run("mkdir -p music/album outside && touch music/album/song outside/precious "
               "&& ln -s ../outside music/link && ln -s ../../outside music/album/link");
    // The parent "new" does not exist and has to be created by the move.
    ASSERT_TRUE(MoveFolder(PathFromOS(folder / "music"), PathFromOS(folder / "new/place")));
    EXPECT_EQ(folder.Run("find . ! -type d | sort"),
              "./new/place/album/link\n./new/place/album/song\n./new/place/link\n./outside/precious\n");
    EXPECT_FALSE(std::filesystem::exists(folder / "music"));
    // A folder cannot be moved into itself.
    EXPECT_FALSE(MoveFolder(PathFromOS(folder / "new"), PathFromOS(folder / "new/place/inside")));

    // No file matches the pattern, so nothing is deleted, and this still counts as success. The
    // folders stay because they are not empty.
    EXPECT_TRUE(DeleteFolderContents(PathFromOS(folder / "new"), true, L"*.mp3"));
    EXPECT_TRUE(std::filesystem::exists(folder / "new/place/album/song"));
    EXPECT_TRUE(DeleteFolderContents(PathFromOS(folder / "new/"), true));
    EXPECT_THAT(Names(folder / ""), ElementsAre("outside"));
    EXPECT_THAT(Names(folder / "outside"), ElementsAre("precious"));
    EXPECT_FALSE(DeleteFolderContents(L"/a", true));
    // This is the root folder with extra slashes. Refusing it limits the damage when a path was
    // put together from empty parts.
    EXPECT_FALSE(DeleteFolderContents(L"///", true));
}

// File names can contain any byte except "/" and zero.
TEST(FileNames, MayContainAnyBytes)
{
    // 85 characters of three bytes make 255 bytes, the longest name that common Linux file systems
    // accept.
    std::string cjk;
    for (int i = 0; i < 85; ++i)
        cjk += "\u97F3";
    // Also 255 bytes, but the last one only begins a three-byte UTF-8 character, so the name is
    // not valid text.
    std::string cut = std::string(254, 'x') + "\xE9";
    for (const std::string &name : {std::string("\xFF\xFE\x80 caf\xE9.flac"), cjk, cut,
                                    std::string("\"quoted\" 'and' \\back\\slashed\\"),
                                    std::string("two\nlines\r\n"), std::string("-rf *"), std::string(" ")}) {
        SCOPED_TRACE(name);
        const ScratchFolder folder;
        folder.Write(name, Bytes(3, 'a'));
        XFindFile found(L"*.*", PathFromOS(folder / ""));
        ASSERT_TRUE(found.FindNext());
        // The name must survive the conversion to wide characters and back without losing a byte,
        // valid UTF-8 or not.
        EXPECT_EQ(PathToOS(GetFileName(found)), name);
        EXPECT_TRUE(FileExists(found));
        EXPECT_EQ(ReadBytes(found), Bytes(3, 'a'));
        // A temporary file named by adding a suffix to a name of 255 bytes could not be created,
        // so replacing needs another way to name it.
        EXPECT_TRUE(XFile::WriteFileAtomic(found, "bbb", 3));
        EXPECT_EQ(folder.Read(name), Bytes(3, 'b'));

        ASSERT_TRUE(CreateFolderPath(PathFromOS(folder / "sub")));
        EXPECT_TRUE(MoveFile(found, PathFromOS(folder / "sub/" + name)));
        EXPECT_THAT(Names(folder / "sub"), ElementsAre(name));
        EXPECT_TRUE(DeleteFile(PathFromOS(folder / "sub/" + name)));
        EXPECT_THAT(Names(folder / "sub"), ElementsAre());
    }
}
