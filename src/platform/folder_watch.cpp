/*
 * Collects inotify events for a set of folders and translates them into paths of new subfolders.
 * Add records the path for each watch descriptor, which TakeChanges needs because events carry
 * only the descriptor and a name. New subfolders are reported but not watched until they are
 * passed to Add.
 */
#include "platform/folder_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

FolderWatch::FolderWatch() : queue_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {}

bool FolderWatch::Add(const std::string &folder)
{
    constexpr uint32_t events =
        IN_CREATE | IN_DELETE | IN_MODIFY | IN_ATTRIB | IN_MOVE | IN_DELETE_SELF | IN_MOVE_SELF;
    const int watch = inotify_add_watch(queue_.fd(), folder.c_str(), events | IN_ONLYDIR);
    // For a folder that is watched already, inotify returns the same descriptor, so nothing is
    // inserted and the result is false.
    return watch >= 0 && folders_.insert_or_assign(watch, folder).second;
}

std::vector<std::string> FolderWatch::TakeChanges()
{
    std::vector<std::string> newFolders;
    alignas(inotify_event) char buffer[16384];
    // The queue doesn't block: without events, read returns -1 and the loop is skipped.
    const ssize_t size = read(queue_.fd(), buffer, sizeof buffer);
    for (ssize_t at = 0; at < size;) {
        const auto &event = *reinterpret_cast<const inotify_event *>(buffer + at);
        at += static_cast<ssize_t>(sizeof event + event.len);
        const auto folder = folders_.find(event.wd);
        if (folder == folders_.end())
            continue;
        // The kernel has removed this watch, for example because the folder was deleted.
        if (event.mask & IN_IGNORED)
            folders_.erase(folder);
        else if ((event.mask & IN_ISDIR) && (event.mask & (IN_CREATE | IN_MOVED_TO)))
            newFolders.push_back(folder->second + "/" + event.name);
    }
    return newFolders;
}
