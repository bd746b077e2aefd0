#pragma once

#include "core/text/text.h"
#include "platform/descriptor_owners.h"

#include <cerrno>

// A named mutex for all processes of a user. It also works between threads, if each has its own object.
// Locking fails if no lock file can be created, for example on a full disk. A caller whose data depends on
// the lock must check that.
class XProcessMutex
{
public:
    XProcessMutex() = default;
    explicit XProcessMutex(std::wstring_view name) { Create(name); }

    bool Create(std::wstring_view name);
    bool Lock();   // waits, but an abort of the thread ends it; false with errno on failure
    bool LockWithin(double seconds);
    void Unlock();

    // Holds the lock during its lifetime.
    class Guard
    {
    public:
        explicit Guard(XProcessMutex &mutex) : mutex_(mutex), isHeld_(mutex_.Lock()) {}
        ~Guard()
        {
            if (isHeld_)
                mutex_.Unlock();
        }
        Guard(const Guard &) = delete;
        Guard &operator=(const Guard &) = delete;
        bool IsHeld() const { return isHeld_; }

    private:
        XProcessMutex &mutex_;
        const bool isHeld_;
    };

private:
    clFD file_;
    int error_ = EBADF;   // why the lock file could not be created
};
