#pragma once

#include "core/exceptions.h"
#include "core/threads/events.h"

// How one thread ends the waits of another. Every wait of a thread also watches the thread's aborter, when it
// has one, and throws user_abort once that is set.

namespace KL
{

class waitable
{
public:
    waitable();
    explicit waitable(int descriptor);   // set while a duplicate of the descriptor is readable

    void set() { event_.Set(); }
    void reset() { event_.Reset(); }
    bool isSet() const { return event_.IsSet(); }
    int descriptor() const { return event_.Descriptor(); }

private:
    XEvent event_;
};

using aborter = waitable;

const aborter *currentAborter();   // of the calling thread; null when nothing aborts it
int abortFd(int otherwise = -1);   // its descriptor
void checkAbort();

// While it lives, the aborter ends the waits of this thread. Throws at once when that is already set.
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

// While it lives, nothing ends the waits of this thread.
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
