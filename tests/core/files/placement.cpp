/*
 * Checks how a finished file gets its final name: by replacing a file that was agreed on, by
 * taking a free name such as "song (2)", or by failing and leaving the target alone. A test
 * usually records the existing target in a ReplaceableFiles, changes something on disk, calls a
 * placing function and then judges the result, errno and the names and contents that remain.
 * Leftover temporary files count as failures too, so many tests end by listing the whole folder.
 * Some cases need a small disk, a network folder or a bind mount, and two kinds of volume are used
 * because a move between volumes has to copy and delete.
 */
#include "core/files/placement.h"

#include "core/files/companions.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "support/folder_view.h"
#include "support/network_folder.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <thread>

using testing::UnorderedElementsAre;

namespace
{

XMem Text(std::string_view text)
{
    return XMem(text.begin(), text.end());
}

// Hidden files are listed as well, so a forgotten temporary file shows up. The order is
// unspecified, which is why callers compare without order.
std::vector<std::string> Names(const ScratchFolder &folder)
{
    std::vector<std::string> names;
    for (const auto &entry : std::filesystem::directory_iterator(folder / ""))
        names.push_back(entry.path().filename());
    return names;
}

}   // namespace

TEST(ReplaceableFiles, AreKnownAfterTheirDiskWasConnectedAgain)
{
    const ScratchFolder folder;
    folder.Write("song", Text("old"));
    const XStr song = PathFromOS(folder / "song");
    ReplaceableFiles files;
    files.Add(song);
    const XStr text = files.ToText();
    // The text before the first colon is replaced by 0, as if the disk had got another number.
    // Contains must then say no, while ContainsOnAnyDisk still recognises the file by the rest of
    // the text.
    files = ReplaceableFiles::FromText(L"0" + text.Mid(text.Find(L":")));   // the disk's number
    EXPECT_FALSE(files.Contains(song));
    EXPECT_TRUE(files.ContainsOnAnyDisk(song));
    // cp -p keeps size, contents and modification time, but the result is a new file under the old
    // name. Even the lookup that ignores the disk must tell it from the file that was added.
    folder.Run("cp -p song x && mv x song");
    EXPECT_FALSE(files.ContainsOnAnyDisk(song));
}

// Runs each change once with the finished file beside the target and once with it on another disk,
// where a plain rename is impossible. Only the unchanged target may be replaced.
TEST(PlaceFile, ReplacesOnlyTheConfirmedFile)
{
    const SmallDisk otherDisk;
    // Each change is applied after the agreement was recorded and before the file is placed.
    const std::pair<const char *, std::function<void(const ScratchFolder &)>> changes[] = {
        {"none", [](const auto &) {}},
        {"it appeared", [](const auto &folder) { folder.Write("song", Text("new")); }},
        {"it was written to", [](const auto &folder) { folder.Run("echo more >>song"); }},
        {"another has its name", [](const auto &folder) { folder.Run("cp -p song x && mv x song"); }},
    };
    for (const bool isOnOtherDisk : {false, true}) {
        // Without the mount, the cases within one folder are still checked.
        if (isOnOtherDisk && !otherDisk.IsMounted())
            continue;
        for (const auto &[change, apply] : changes) {
            SCOPED_TRACE(change);
            const ScratchFolder folder;
            const XStr song = PathFromOS(folder / "song");
            const XStr finished = isOnOtherDisk ? otherDisk / "finished" : PathFromOS(folder / "finished");
            ASSERT_TRUE(WriteBytes(finished, Text("finished")));
            // In this case the target doesn't exist yet when it is added, so the file that appears
            // later was never agreed on.
            const bool wasThere = std::string_view(change) != "it appeared";
            if (wasThere)
                folder.Write("song", Text("old"));
            ReplaceableFiles agreed;
            agreed.Add(song);
            // The agreement goes through its text form, which must therefore keep enough detail to
            // recognise the same file and to notice each of the changes.
            agreed = ReplaceableFiles::FromText(agreed.ToText());
            apply(folder);
            // Read after the change, because a refused placement must leave exactly these bytes.
            const XMem before = folder.Read("song");

            const bool isUnchanged = std::string_view(change) == "none";
            EXPECT_EQ(PlaceFile(finished, song, agreed), isUnchanged);
            EXPECT_EQ(folder.Read("song"), isUnchanged ? Text("finished") : before);
            EXPECT_EQ(FileExists(finished), !isUnchanged);
            // The refused calls must keep the source, since the next call uses it again. In the
            // end it gets the free name "song (2)" although an agreement was passed, because the
            // agreement no longer fits the file.
            if (!isUnchanged) {
                EXPECT_FALSE(PlaceCopy(finished, song, agreed));
                EXPECT_EQ(errno, EEXIST);
                EXPECT_EQ(PlaceFileUnderFreeName(finished, song, agreed), PathFromOS(folder / "song (2)"));
                EXPECT_EQ(folder.Read("song (2)"), Text("finished"));
            }
        }
    }
}

TEST(PlaceFile, LosesNoFileWhenSeveralWantTheSameName)
{
    constexpr int count = 8;
    const ScratchFolder folder;
    const XStr target = PathFromOS(folder / "Band.Live.flac");
    for (int i = 0; i < count; ++i)
        folder.Write(std::to_string(i), Text(std::to_string(i)));
    {
        // The threads are joined when this vector is destroyed at the end of the block, so the
        // folder is examined only after all moves are done.
        std::vector<std::jthread> threads;
        // The index is captured by value because the loop changes it while the threads run.
        for (int i = 0; i < count; ++i)
            threads.emplace_back([&, i] {
                EXPECT_FALSE(
                    PlaceFileUnderFreeName(PathFromOS(folder / std::to_string(i)), target).IsEmpty());
            });
    }
    // The number goes before the last extension only, so "Band.Live.flac" becomes "Band.Live
    // (2).flac". The list also proves that the sources "0" to "7" are gone.
    EXPECT_THAT(Names(folder),
                UnorderedElementsAre("Band.Live.flac", "Band.Live (2).flac", "Band.Live (3).flac",
                                     "Band.Live (4).flac", "Band.Live (5).flac", "Band.Live (6).flac",
                                     "Band.Live (7).flac", "Band.Live (8).flac"));
    // Eight names alone would not show that each one holds a different source. Eight different
    // contents do.
    std::set<XMem> contents;
    for (const std::string &name : Names(folder))
        contents.insert(folder.Read(name));
    EXPECT_EQ(contents.size(), size_t{count});
}

// An edit is based on the old contents. It must not overwrite what another program has saved since.
TEST(ReplaceFile, FailsIfTheFileHasChangedMeanwhile)
{
    const ScratchFolder folder;
    folder.Write("song", Text("old"));
    // The function passed in runs while the replacement is being written, so the command plays the
    // other program that saves in between.
    const bool replaced = ReplaceFile(PathFromOS(folder / "song"), [&](XFile &file) {
        folder.Run("echo saved >x && mv x song");
        return file.Write("edit", 4);
    });
    EXPECT_FALSE(replaced);
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(folder.Read("song"), Text("saved\n"));
    // The unfinished edit must be gone along with its temporary file.
    EXPECT_EQ(Names(folder).size(), 1u);
}

TEST(PlaceFile, KeepsReplacedFilesVisibleInFileManagers)
{
    const ScratchFolder folder, other;
    folder.Write("song", Text("old"));
    FolderView view(folder / "");
    // The first source lies in the watched folder itself, so its old name must vanish from the
    // view. The second comes from outside.
    for (const ScratchFolder *const source : {&folder, &other}) {
        source->Write("finished", Text("new"));
        // The agreement is made anew in each round, because the first round has put a different
        // file under the name.
        ReplaceableFiles agreed;
        agreed.Add(PathFromOS(folder / "song"));
        EXPECT_TRUE(PlaceFile(PathFromOS(*source / "finished"), PathFromOS(folder / "song"), agreed));
        EXPECT_THAT(view.Names(), UnorderedElementsAre("song"));
    }
}

// These network folders don't support most operations of a local disk.
TEST(PlaceFile, WorksInNetworkFoldersOfTheDesktop)
{
    const NetworkFolder network;
    if (!network.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    const XStr song = network / "song";
    for (const std::string_view text : {"new", "replaced"}) {
        EXPECT_TRUE(XFile::WriteFileAtomic(song, text.data(), text.size()));
        EXPECT_EQ(ReadBytes(song), Text(text));
    }
    const XTempFileNoCreate finished(CreateFileBeside(song));
    ASSERT_TRUE(WriteBytes(finished, Text("finished")));
    // Nothing was agreed on here, so the existing file must stay.
    EXPECT_FALSE(PlaceFile(finished, song));
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(ReadBytes(song), Text("replaced"));
    ReplaceableFiles agreed;
    agreed.Add(song);
    // Unlike a move, this leaves the source in place, so the next call can still give it the name
    // "song (2)".
    EXPECT_TRUE(PlaceCopy(finished, song, agreed));
    EXPECT_EQ(PlaceFileUnderFreeName(finished, song), network / "song (2)");
    EXPECT_EQ(ReadBytes(song), Text("finished"));
    // Only "song" and "song (2)" may remain, so no temporary file is left either.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(network.Path()), {}), 2);
}

// The unfinished file of a killed process must not remain in the folder.
TEST(ReplaceFile, LeavesNoTemporaryFileWhenKilled)
{
    const ScratchFolder folder;
    folder.Write("settings", Text("old"));
    const pid_t child = fork();
    // The child kills itself after writing but before ReplaceFile can finish. SIGKILL can't be
    // handled, so no destructor or other cleanup code gets a chance to run.
    if (child == 0)
        (void)ReplaceFile(PathFromOS(folder / "settings"),
                          [](XFile &file) { return file.Write("new", 3) && kill(getpid(), SIGKILL) == 0; });
    waitpid(child, nullptr, 0);
    EXPECT_THAT(Names(folder), UnorderedElementsAre("settings"));
    EXPECT_EQ(folder.Read("settings"), Text("old"));
}

// A correction file is useless without the audio that it belongs to.
TEST(PlaceWithCompanions, ReplacesBothFilesOrNone)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only root can mount a small disk.";
    ReplaceableFiles agreed;
    for (const char *name : {"song.wv", "song.wvc"}) {
        ASSERT_TRUE(WriteBytes(disk / name, Text("old")));
        agreed.Add(disk / name);
    }
    const ScratchFolder folder;
    // Writes both sources again for each attempt, so the second attempt doesn't depend on what the
    // first one left.
    const auto place = [&](size_t correctionBytes) {
        folder.Write("new.wv", Text("new"));
        folder.Write("new.wvc", XMem(correctionBytes));
        return PlaceWithCompanions(PathFromOS(folder / "new.wv"), disk / "song.wv", agreed);
    };
    // The audio file would fit, but 1 MiB of correction data does not. The audio must then not be
    // replaced alone.
    EXPECT_EQ(place(1 << 20), L"");
    EXPECT_EQ(errno, ENOSPC);
    // "oldold" is the contents of both old files, followed by the only two names on the disk.
    EXPECT_EQ(folder.Run("cd " + disk.Path() + "; cat *; ls"), "oldoldsong.wv\nsong.wvc\n");
    EXPECT_THAT(Names(folder), UnorderedElementsAre("new.wv", "new.wvc"));
    EXPECT_EQ(place(1000), disk / "song.wv");
    // cat prints "new" without a line end, so the size 3 of the audio follows directly, then the
    // 1000 bytes of the correction file.
    EXPECT_EQ(folder.Run("cd " + disk.Path() + "; cat song.wv; stat -c %s *"), "new3\n1000\n");
    EXPECT_THAT(Names(folder), testing::IsEmpty());
}

// Otherwise both volumes would have the file, and the next attempt would find the name taken.
TEST(Moves, LeaveNoCopyWhenTheSourceCannotBeDeleted)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only root can mount a small disk.";
    for (const char *name : {"song.wv", "song.wvc"})
        ASSERT_TRUE(WriteBytes(disk / name, Text("new")));
    // The files had to be written first. From here on they can be read and copied, but deleting
    // them fails with EROFS.
    ASSERT_EQ(mount("none", disk.Path().c_str(), "tmpfs", MS_REMOUNT | MS_RDONLY, "size=256k"), 0);

    const ScratchFolder folder;
    const XStr target = PathFromOS(folder / "song.wv");
    EXPECT_FALSE(MoveFile(disk / "song.wv", target));
    EXPECT_EQ(errno, EROFS);
    EXPECT_EQ(PlaceWithCompanions(disk / "song.wv", target, {}), L"");
    EXPECT_EQ(errno, EROFS);
    EXPECT_THAT(Names(folder), testing::IsEmpty());

    // A second mount point of the same volume.
    folder.Write("song.wv", Text("old"));
    folder.Run("mkdir mounted; echo new > mounted/new.wv");
    const std::string mounted = folder / "mounted";
    ASSERT_EQ(mount(mounted.c_str(), mounted.c_str(), nullptr, MS_BIND, nullptr), 0);
    // A bind mount becomes read-only only by a second call that remounts it.
    ASSERT_EQ(mount(nullptr, mounted.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    ReplaceableFiles agreed;
    agreed.Add(target);
    // The second source is on the target's own volume, yet a rename between two mount points
    // fails, so it has to be copied like the first.
    for (const XStr &source : {disk / "song.wv", PathFromOS(folder / "mounted/new.wv")}) {
        EXPECT_FALSE(PlaceTogether({{source, target}}, agreed).IsEmpty());
        EXPECT_EQ(errno, EROFS);
        // The replacement has to be undone, not just reported as failed.
        EXPECT_EQ(folder.Read("song.wv"), Text("old"));
        EXPECT_FALSE(PlaceFile(source, PathFromOS(folder / "other.wv")));
    }
    umount2(mounted.c_str(), MNT_DETACH);
    EXPECT_THAT(Names(folder), UnorderedElementsAre("song.wv", "mounted"));
}
