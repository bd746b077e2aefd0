/*
 * Checks that a location finds its folder again after its volume has moved, and that no folder is
 * created where a disk is merely absent. Several tests make a bookmark while a volume is mounted,
 * unmount it or put another in its place, then build a new descriptor from that bookmark and ask
 * it to resolve or prepare the folder. Volumes are mounted below a scratch folder, and a test is
 * skipped if that isn't possible. Others cover the known mount points, the fstab and display
 * names.
 */
#include "naming/location.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/files/mount_points.h"
#include "naming/friendly_names.h"
#include "platform/volumes.h"
#include "support/environment.h"
#include "support/loop_disk.h"
#include "support/network_folder.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "support/settings_folder.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <future>
#include <thread>
#include <vector>

TEST(Location, FollowsItsVolumeToAnotherMountPoint)
{
    const ScratchFolder folder;
    const LoopDisk disk;
    folder.Run("mkdir here there");
    if (!disk.Mount(folder / "here"))
        GTEST_SKIP() << "no volume can be mounted here";

    const auto at = [&](const char *name) { return PathFromOS(folder / name); };
    folder.Run("mkdir here/Music");
    const ZKTLocationDescriptor music = ZKTLocationDescriptor::withURL(at("here/Music/"));
    EXPECT_FALSE(music.canStoreAsURL()) << "its volume was mounted by hand";
    const XMem bookmark = music.bookmark();
    folder.Run("umount here");
    ZKTLocationDescriptor away = ZKTLocationDescriptor::withBookmark(bookmark, L"My music", at("here/Music"));
    EXPECT_FALSE(away.canStoreAsURL());
    EXPECT_FALSE(away.resolve());
    EXPECT_FALSE(away.prepareFolder());
    // The volume is not connected, and this folder would be on another disk.
    EXPECT_FALSE(FileExists(at("here/Music")));
    EXPECT_EQ(away.url(), at("here/Music"));

    EXPECT_TRUE(disk.Mount(folder / "there"));
    EXPECT_FALSE(away.resolve());   // doesn't try again within a minute
    // A new descriptor, because the other one keeps its failed attempt for a minute. The bookmark
    // leads from here/Music to there/Music through the volume, not the path.
    ZKTLocationDescriptor moved = ZKTLocationDescriptor::withBookmark(bookmark, {}, at("here/Music"));
    EXPECT_TRUE(moved.resolveAndMount());
    EXPECT_EQ(moved.url(), at("there/Music"));
    EXPECT_TRUE(moved.prepareFolder());
    folder.Run("umount there");
}

TEST(Location, KnowsThatAnotherDiskHasTakenItsPlace)
{
    const ScratchFolder folder;
    const LoopDisk first, second;
    folder.Run("mkdir card elsewhere");
    if (!first.Mount(folder / "card"))
        GTEST_SKIP() << "no volume can be mounted here";
    const XStr music = PathFromOS(folder / "card/Music");
    const XMem bookmark = ZKTLocationDescriptor::withURL(music).bookmark();
    const auto isOnOtherDisk = [&] {
        return ZKTLocationDescriptor::withBookmark(bookmark, {}, music).isOnOtherDisk();
    };
    EXPECT_FALSE(isOnOtherDisk());
    folder.Run("umount card");
    EXPECT_FALSE(isOnOtherDisk()) << "nothing is mounted there";
    ASSERT_TRUE(second.Mount(folder / "card"));
    EXPECT_TRUE(isOnOtherDisk());
    EXPECT_FALSE(ZKTLocationDescriptor::withBookmark(bookmark, {}, music).prepareFolder());
    // Both disks are mounted now: the second at the old place, the first elsewhere, where the
    // bookmark can find it.
    ASSERT_TRUE(first.Mount(folder / "elsewhere"));
    EXPECT_FALSE(isOnOtherDisk()) << "its own disk is there again";

    const XStr root = PathFromOS(folder / "card");
    const XMem ofRoot = ZKTLocationDescriptor::withURL(root).bookmark();
    ZKTLocationDescriptor found = ZKTLocationDescriptor::withBookmark(ofRoot, {}, root);
    EXPECT_TRUE(found.resolve());
    EXPECT_EQ(found.url(), root);
    folder.Run("umount card elsewhere");
}

TEST(Location, LearnsItsVolumeIfThatWasMissingAtFirst)
{
    const ScratchFolder folder;
    const LoopDisk disk;
    folder.Run("mkdir disk");
    const XStr music = PathFromOS(folder / "disk/Music");
    // No volume is mounted yet, so this bookmark describes a plain folder. The one made from it
    // below, with the disk mounted, takes up the volume: after the unmounting, the first still
    // resolves and the second doesn't.
    const XMem first = ZKTLocationDescriptor::withURL(music).bookmark();
    if (!disk.Mount(folder / "disk"))
        GTEST_SKIP() << "no volume can be mounted here";
    const XMem second = ZKTLocationDescriptor::withBookmark(first, {}, music).bookmark();
    folder.Run("umount disk");
    EXPECT_TRUE(ZKTLocationDescriptor::withBookmark(first, {}, music).resolve());
    EXPECT_FALSE(ZKTLocationDescriptor::withBookmark(second, {}, music).resolve());
}

// A FUSE file system behaves like a network share: it has a mount point but no device.
TEST(Location, IsMissingIfTheShareIsNotMounted)
{
    const ScratchFolder folder;
    // Prints "mounted" on success and nothing on failure, so empty output means skip; the "true"
    // at the end keeps the command as a whole from failing. The same text mounts the share again
    // later.
    const char mount[] = "lowntfs-3g image share 2>/dev/null && echo mounted || true";
    if (folder
            .Run("mkdir share && truncate -s 8M image && mkfs.ntfs -F -q image >/dev/null 2>&1; " +
                 std::string(mount))
            .empty())
        GTEST_SKIP() << "nothing can be mounted here";
    const XStr music = PathFromOS(folder / "share/Music");
    EXPECT_FALSE(ZKTLocationDescriptor::withURL(music).canStoreAsURL());
    const XMem bookmark = ZKTLocationDescriptor::withURL(music).bookmark();
    folder.Run("umount share");

    ZKTLocationDescriptor away = ZKTLocationDescriptor::withBookmark(bookmark, {}, music);
    EXPECT_FALSE(away.canStoreAsURL());
    EXPECT_FALSE(away.prepareFolder());
    // Nothing may be written into the empty mount point, since the share would hide it once
    // mounted.
    EXPECT_EQ(folder.Run("ls share"), "");
    folder.Run(mount);
    ZKTLocationDescriptor back = ZKTLocationDescriptor::withBookmark(bookmark, {}, music);
    EXPECT_TRUE(back.prepareFolder());
    EXPECT_EQ(back.url(), music);
    folder.Run("umount share");
}

TEST(Location, IsNotCreatedBelowAMissingDisk)
{
    const ScratchFolder folder;
    if (folder.Run("mkdir disk; mount -t tmpfs none disk 2>/dev/null && echo mounted || true").empty())
        GTEST_SKIP() << "nothing can be mounted here";
    const XStr music = PathFromOS(folder / "disk/Music");
    // No bookmark is involved here. The first call happens while the disk is mounted; the second,
    // from the same path, has to refuse because the mount point is known.
    EXPECT_TRUE(ZKTLocationDescriptor::withURL(music).prepareFolder());
    folder.Run("umount disk");
    EXPECT_FALSE(ZKTLocationDescriptor::withURL(music).prepareFolder());
    EXPECT_EQ(folder.Run("ls -A disk"), "");
}

TEST(Location, IsNotCreatedBelowADiskThatIsMissingSinceTheLastStart)
{
    const SettingsFolder folder;
    SetAppFolder(L"Settings", true);
    const EnvironmentChange home("HOME", (folder / "home").c_str());
    const LoopDisk disk;
    folder.Run("mkdir -p home/Music");
    const auto isUsable = [&] { return ZKTLocationDescriptor::withDefaultFolder().prepareFolder(); };
    // Plays a new start: the mount point is forgotten, then StoreMountPoints has to bring it back
    // from what the earlier start stored.
    const auto startAgain = [&] {
        ForgetMountPoint(folder / "home/Music");
        StoreMountPoints();
    };
    if (!disk.Mount(folder / "home/Music"))
        GTEST_SKIP() << "no volume can be mounted here";
    startAgain();
    EXPECT_TRUE(isUsable());
    folder.Run("umount home/Music");
    startAgain();
    EXPECT_FALSE(isUsable());
    EXPECT_EQ(folder.Run("ls -A home/Music"), "");
    folder.Run("touch home/Music/1.flac");
    EXPECT_TRUE(isUsable()) << "the user has used the folder itself";
    // Without this, the file would go on making the folder usable, and the check below would prove
    // nothing about AcceptWithoutVolume.
    folder.Run("rm home/Music/1.flac");

    AcceptWithoutVolume(PathFromOS(folder / "home/Music"));
    EXPECT_TRUE(isUsable()) << "the user has chosen the folder again";
    startAgain();
    EXPECT_TRUE(isUsable());
}

TEST(Location, IsNotLookedForOnASilentShareAtTheStart)
{
    const SettingsFolder folder;
    SetAppFolder(L"Settings", true);
    const NetworkFolder share;
    if (!share.IsMounted())
        GTEST_SKIP() << "nothing can be mounted here";
    AddEarlierMountPoints({share.Path()});
    share.Stop();
    // On a thread of its own, so a call that hangs on the silent share shows up as a timeout and
    // doesn't block the test here.
    std::future<void> start = std::async(std::launch::async, StoreMountPoints);
    EXPECT_EQ(start.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Has to come before the end of the scope: the future's destructor waits for the thread, which
    // may still hang on the stopped share.
    share.Continue();
}

TEST(MountedVolumes, IncludeThoseThatTheSystemShouldHaveMounted)
{
    const ScratchFolder folder;
    // Entries that must be passed over (comment, empty and incomplete line, swap, root) stand
    // beside ones with traps: a space written as \040, a trailing slash and a symbolic link in the
    // path. The link "card" points to my disk/Music, which doesn't exist while that disk isn't
    // mounted.
    folder.Run(R"(mkdir -p "my disk" data/Rips; ln -s data link; ln -s "my disk/Music" card
        printf '%s\n' '# comment' '' 'incomplete' '/dev/sdz1 none swap sw 0 0' "/dev/sdz2 / ext4 defaults 0 1" \
            "UUID=1 $PWD/my\\040disk ext4 defaults,nofail 0 2" "server:/music $PWD/link/Rips/ nfs noauto" \
            "UUID=2 $PWD/missing/ ext4 noauto" 'proc /proc proc defaults' > fstab)");
    const MountedVolumes volumes((folder / "fstab").c_str());
    // An empty second text means that no listed mount point holds the path. "my disk 2" merely
    // begins with "my disk", so whole names have to be compared.
    const std::pair<const char *, const char *> cases[] = {
        {"my disk/Music/1.flac", "my disk"},
        {"my disk", "my disk"},
        {"my disk 2/1.flac", ""},
        {"data/Rips/1.flac", "data/Rips"},
        {"data/1.flac", ""},
        {"link/Rips/1.flac", "data/Rips"},
        {"missing/1.flac", "missing"},
        {"card/Live/1.flac", "my disk"},
    };
    for (const auto &[path, point] : cases) {
        EXPECT_EQ(volumes.FindPoint(folder / path), *point ? folder / point : "") << path;
        EXPECT_EQ(volumes.IsStillMounted(folder / path), !*point) << path;
    }
    // /proc is listed and really mounted; without an fstab, as on the next line, no disk is
    // expected and none counts as absent.
    EXPECT_TRUE(volumes.IsStillMounted("/proc/self"));
    EXPECT_TRUE(MountedVolumes((folder / "missing").c_str()).IsStillMounted(folder / "my disk"));
}

TEST(Location, IsCreatedAndCheckedForWriting)
{
    const ScratchFolder folder;
    ZKTLocationDescriptor location = ZKTLocationDescriptor::withURL(PathFromOS(folder / "a/b/"));
    EXPECT_TRUE(location.resolved());
    EXPECT_TRUE(location.prepareFolder());
    // The check for writing must leave no file of its own behind.
    EXPECT_EQ(folder.Run("find a"), "a\na/b\n");
    folder.Run("touch file");
    EXPECT_FALSE(ZKTLocationDescriptor::withURL(PathFromOS(folder / "file/c")).prepareFolder());
    EXPECT_FALSE(ZKTLocationDescriptor::withURL(L"/media/nobody/Disk/Music").prepareFolder());
    EXPECT_FALSE(FileExists(L"/media/nobody/Disk"));
}

TEST(Location, IsCheckedByManyThreadsAtOnce)
{
    const ScratchFolder folder;
    std::atomic<int> failures = 0;
    std::vector<std::jthread> threads(4);
    for (std::jthread &thread : threads)
        thread = std::jthread([&] {
            for (int i = 0; i < 500; ++i)
                failures += !ZKTLocationDescriptor::withURL(PathFromOS(folder / "")).prepareFolder();
        });
    // Joins the threads, as destroying a jthread does; before that the count isn't final.
    threads.clear();
    EXPECT_EQ(failures, 0);
}

TEST(Location, HasADisplayName)
{
    const XStr home = PathFromOS(getenv("HOME"));
    EXPECT_EQ(friendlyNameExt(home), L"~");
    EXPECT_EQ(friendlyNameExt(home + L"/Music/Rock/"), L"Music/Rock");
    EXPECT_EQ(friendlyNameExt(home + L"/x"), L"~/x");
    EXPECT_EQ(friendlyFolderName(L"/mnt/Backup/"), L"Volume: Backup");
    EXPECT_EQ(friendlyFolderName(L"/mnt/Backup/Music/Rock"), L"Music/Rock on Backup");
    EXPECT_EQ(friendlyFolderName(L"/srv/music"), L"/srv/music");
    (void)RememberMountPoints({"/media/kath/PHONE"});   // of another user
    EXPECT_EQ(friendlyFolderName(L"/media/kath/PHONE"), L"Volume: PHONE");
    EXPECT_EQ(friendlyFolderName(L"/media/kath/PHONE/Music"), L"Music on PHONE");
    // The list of mount points outlives this test, so the invented one is taken out again.
    ForgetMountPoint("/media/kath/PHONE");
    EXPECT_FALSE(ZKTLocationDescriptor::withURL(L"/mnt/Backup").canStoreAsURL());
}

TEST(ShownSource, IsAPathOrAnAddressWithoutItsQuery)
{
    // In a path, "?" and "#" are part of the names; in an address the query goes, even if it has
    // slashes and dots. An encoded slash is shown as "-", so it doesn't look like a folder.
    for (const auto &[source, shown] :
         {std::pair(L"/Music/a?b/c#d.mp3", L"/Music/a?b/c#d.mp3"),
          {L"http://host/live/my%20song.mp3?token=a/b.c&x=1", L"http://host/live/my song.mp3"},
          {L"http://host/get?file=a/b.mp3", L"http://host/get"},
          {L"http://host/AC%2FDC.mp3", L"http://host/AC-DC.mp3"}})
        EXPECT_EQ(ShownSource(source), shown);
}

TEST(Location, IsFoundByItsEditedDisplayName)
{
    const ScratchFolder files;
    // With XDG_CONFIG_HOME unset, the user folders are read from .config below the new HOME.
    const EnvironmentChange home("HOME", (files / "").c_str()), configuration("XDG_CONFIG_HOME", nullptr);
    files.Run("mkdir .config && echo 'XDG_MUSIC_DIR=\"/srv/Musik\"' > .config/user-dirs.dirs");
    const XStr old = L"/srv/Musik/.hidden/a.b.flac";
    EXPECT_EQ(friendlyName(old), L"Musik/.hidden/a.b");
    EXPECT_EQ(pathFromFriendlyName(friendlyName(old), old), old);
    // The typed name has no extension, so the old one's .flac is added. A name without a folder,
    // like y, stays in the old folder.
    EXPECT_EQ(pathFromFriendlyName(L"Musik/x/y", old), L"/srv/Musik/x/y.flac");
    EXPECT_EQ(pathFromFriendlyName(L"y", old), L"/srv/Musik/.hidden/y.flac");
    EXPECT_EQ(pathFromFriendlyName(L"/mnt/y/", old), L"/mnt/y.flac");
    EXPECT_EQ(pathFromFriendlyName(L"~/y", old), PathFromOS(files / "y.flac"));
    EXPECT_EQ(pathFromFriendlyName(L"Documents/y", old), PathFromOS(files / "Documents/y.flac"));
}
