#pragma once

#include "core/text/text.h"

#include <cerrno>

// A mutex that processes of the same user share by its name. It also keeps threads apart that have an object
// each. Where no lock file can be made, as on a full disk, whoever would lose data must ask whether the lock
// is held.
class XProcessMutex
{
public:
    XProcessMutex() = default;
    explicit XProcessMutex(std::wstring_view name) { Create(name); }
    ~XProcessMutex();
    XProcessMutex(const XProcessMutex &) = delete;
    XProcessMutex &operator=(const XProcessMutex &) = delete;

    bool Create(std::wstring_view name);
    bool Lock();   // waits; an abort of the thread ends the wait. False with errno
    bool LockWithin(double seconds);
    void Unlock();

    // Holds the lock while it lives.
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
    int descriptor_ = -1;
    int error_ = EBADF;   // why there is no lock file
};
