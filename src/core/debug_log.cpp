/*
 * Holds the switch for debug logging and makes the paths of its files.
 */
#include "core/debug_log.h"

#include "core/files/files.h"
#include "platform/folders.h"

#include <atomic>
#include <cstdlib>

#include <unistd.h>

// Only the existence of the variable counts, so an empty value enables logging, too.
static std::atomic<bool> isEnabled = getenv(DebugLogVariable) != nullptr;

void SetDebugLogEnabled(bool enabled)
{
    isEnabled = enabled;
}

bool IsDebugLogEnabled()
{
    return isEnabled;
}

XStr MakeDebugLogPath()
{
    static std::atomic<uint32_t> count = 0;
    // The atomic counter gives each thread its own index. Process 123 gets QXDebug-123.txt first,
    // then QXDebug-123+1.txt.
    const uint32_t index = count++;
    const XStr folder = PathFromOS(FindUserFolder(UserFolder::Documents));
    (void)CreateFolderPath(folder);   // the user's Documents folder may not exist
    const XStr start = folder + XStr::Printf(L"QXDebug-%u", getpid());
    return start + (index > 0 ? XStr::Printf(L"+%u.txt", index) : XStr(L".txt"));
}
