#include "core/process/process_mutex.h"

#include "core/threads/waits.h"
#include "platform/folders.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>

bool XProcessMutex::Create(std::wstring_view name)
{
    // The preferred folder may be full or read-only. That affects all processes of the user alike, so that
    // they all choose the same one.
    for (const std::string &folder : {RuntimeFolder(), PrivateTemporaryFolder()}) {
        const std::string path = folder + "xmutex-" + PathToOS(name);
        file_ = clFD(open(path.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (file_.isOpen())
            return true;
    }
    error_ = errno;
    return false;
}

bool XProcessMutex::Lock()
{
    if (!file_.isOpen()) {
        errno = error_;
        return false;
    }
    // flock() itself can't be aborted, therefore the lock is tried repeatedly.
    const int operation = KL::currentAborter() ? LOCK_EX | LOCK_NB : LOCK_EX;
    while (flock(file_.fd(), operation) != 0) {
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
    for (; flock(file_.fd(), LOCK_EX | LOCK_NB) != 0; seconds -= step) {
        if (errno != EWOULDBLOCK || seconds <= 0)
            return false;
        KL::abortableSleep(step);
    }
    return true;
}

void XProcessMutex::Unlock()
{
    flock(file_.fd(), LOCK_UN);
}
