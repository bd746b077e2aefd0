/*
 * Checks that a disk mounted and unmounted while events are processed ends up listed once among
 * the removed volumes.
 */
#include "ui/toolkit/application.h"

#include "platform/volumes.h"
#include "support/scratch_folder.h"
#include "support/windows.h"

#include <algorithm>

TEST(Application, RemembersDisksThatAreMountedWhileItRuns)
{
    const ScratchFolder folder;
    const std::string mount = "mount -t tmpfs none disk 2>/dev/null && echo mounted || true";
    // The trial mount echoes a word only on success, so empty output means mounting failed.
    if (folder.Run("mkdir disk; " + mount + "; umount disk 2>/dev/null || true").empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    noticeMountedDisks();
    EXPECT_TRUE(waitUntil([&] {
        // Events must run between mount and unmount, while the disk is present; repeated passes
        // must still leave one entry.
        folder.Run(mount);
        processEvents();
        folder.Run("umount disk");
        return std::ranges::count(ListRemovedVolumes(), folder / "disk") == 1;
    }));
}
