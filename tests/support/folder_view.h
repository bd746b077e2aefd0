/*
 * Keeps a set of file names that is filled from the folder once and then updated from inotify
 * events whenever Names() is called.
 */
#pragma once

#include "platform/descriptor_owners.h"
#include "support/scratch_folder.h"

#include <set>

#include <sys/inotify.h>
#include <unistd.h>

// Shows a folder like a file manager, which reads it once and then only follows the changes.
class FolderView
{
public:
    explicit FolderView(const std::string &folder)
    {
        // The watch starts before the folder is read, so that no file is missed in between. A file
        // that is seen both ways is still one entry of the set.
        EXPECT_GE(inotify_add_watch(changes_.fd(), folder.c_str(), IN_CREATE | IN_DELETE | IN_MOVE), 0);
        for (const auto &entry : std::filesystem::directory_iterator(folder))
            names_.insert(entry.path().filename());
    }

    const std::set<std::string> &Names()
    {
        alignas(inotify_event) char buffer[16384];
        // Without changes, the non-blocking read returns -1 and the loop is skipped.
        const ssize_t size = read(changes_.fd(), buffer, sizeof buffer);
        for (ssize_t at = 0; at < size;) {
            const auto &event = *reinterpret_cast<const inotify_event *>(buffer + at);
            // Events vary in size: len counts the name with its padding.
            at += static_cast<ssize_t>(sizeof event + event.len);
            if (event.mask & (IN_CREATE | IN_MOVED_TO))
                names_.insert(event.name);
            else
                names_.erase(event.name);
        }
        return names_;
    }

private:
    const clFD changes_{inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
    std::set<std::string> names_;
};
