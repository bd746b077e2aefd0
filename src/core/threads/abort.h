#pragma once

#include "core/exceptions.h"
#include "core/threads/events.h"

// Lets one thread interrupt the waits of another. If a thread has an aborter, every wait also watches it, and
// throws user_abort once it is set.

namespace KL
{

class waitable
{
public:
    waitable();
    explicit waitable(int descriptor);   // set while the descriptor is readable; uses a duplicate of it

    void set() { signal_.setState(true); }
    void reset() { signal_.setState(false); }
    bool isSet() const { return signal_.state(); }
    int descriptor() const { return signal_.waitHandle(); }

private:
    clSignal signal_;
};

using aborter = waitable;

const aborter *currentAborter();   // of the calling thread; null if it can't be aborted
int abortFd(int otherwise = -1);   // descriptor of the current aborter, or the given value without one
void checkAbort();

// The aborter interrupts the waits of this thread during the scope. Throws if it is already set.
class abortScope
{
public:
    explicit abortScope(const aborter &source);
    ~abortScope();
    abortScope(const abortScope &) = delete;
    abortScope &operator=(const abortScope &) = delete;

private:
    const aborter *previous_;
};

// During the lifetime of this object, the waits of this thread can't be interrupted.
class noAbortScope
{
public:
    noAbortScope();
    ~noAbortScope();
    noAbortScope(const noAbortScope &) = delete;
    noAbortScope &operator=(const noAbortScope &) = delete;

private:
    const aborter *previous_;
};

}   // namespace KL
