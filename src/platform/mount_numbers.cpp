#include "platform/mount_numbers.h"

#include "platform/volumes.h"

#include <sys/inotify.h>

MountNumbers::MountNumbers() : watches_(inotify_init1(IN_CLOEXEC)) {}

// A watch lasts as long as its file system is mounted, doesn't keep it from being unmounted, and its number
// is not used again.
int MountNumbers::Of(const std::string &mountPoint) const
{
    return IsOnShare(mountPoint)
               ? -1
               : inotify_add_watch(watches_.fd(), mountPoint.c_str(), IN_DELETE_SELF | IN_ONLYDIR);
}
