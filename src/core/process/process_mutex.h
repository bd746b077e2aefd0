#pragma once

#include "core/text/text.h"

// A mutex that processes of the same user share by its name. It also keeps threads apart that have an object
// each. Without a lock file, as when the disk is full, the work goes on without the others being kept out.
class XProcessMutex
{
public:
    XProcessMutex() = default;
    explicit XProcessMutex(std::wstring_view name) { Create(name); }
    ~XProcessMutex();
    XProcessMutex(const XProcessMutex &) = delete;
    XProcessMutex &operator=(const XProcessMutex &) = delete;

    bool Create(std::wstring_view name);
    bool Lock();   // waits; an abort of the thread ends the wait
    bool LockWithin(double seconds);
    void Unlock();

    // Holds the lock while it lives.
    class Guard
    {
    public:
        explicit Guard(XProcessMutex &mutex) : mutex_(mutex) { mutex_.Lock(); }
        ~Guard() { mutex_.Unlock(); }
        Guard(const Guard &) = delete;
        Guard &operator=(const Guard &) = delete;

    private:
        XProcessMutex &mutex_;
    };

private:
    int descriptor_ = -1;
};
