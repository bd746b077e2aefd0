#include "core/process/process_mutex.h"

#include "core/threads/descriptors.h"
#include "core/threads/waits.h"
#include "platform/folders.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>

XProcessMutex::~XProcessMutex()
{
    CloseDescriptor(descriptor_);
}

bool XProcessMutex::Create(std::wstring_view name)
{
    CloseDescriptor(descriptor_);
    // The preferred folder may be full or read-only. That affects all processes of the user alike, so that
    // they all choose the same one.
    for (const std::string &folder : {RuntimeFolder(), PrivateTemporaryFolder()}) {
        const std::string path = folder + "xmutex-" + PathToOS(name);
        descriptor_ = open(path.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
        if (descriptor_ >= 0)
            return true;
    }
    error_ = errno;
    return false;
}

bool XProcessMutex::Lock()
{
    if (descriptor_ < 0) {
        errno = error_;
        return false;
    }
    // flock() itself can't be aborted, therefore the lock is tried repeatedly.
    const int operation = KL::currentAborter() ? LOCK_EX | LOCK_NB : LOCK_EX;
    while (flock(descriptor_, operation) != 0) {
        if (errno == EWOULDBLOCK)
            KL::abortableSleep(0.01);
        else if (errno != EINTR)
            return false;
    }
    return true;
}

bool XProcessMutex::LockWithin(double seconds)
{
    constexpr double step = 0.01;
    for (; flock(descriptor_, LOCK_EX | LOCK_NB) != 0; seconds -= step) {
        if (errno != EWOULDBLOCK || seconds <= 0)
            return false;
        KL::abortableSleep(step);
    }
    return true;
}

void XProcessMutex::Unlock()
{
    flock(descriptor_, LOCK_UN);
}
