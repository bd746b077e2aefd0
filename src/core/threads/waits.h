#pragma once

#include "core/threads/abort.h"

#include <chrono>
#include <initializer_list>

// Waits that an abort of the thread ends with user_abort. Times are seconds; a negative one has no end.

namespace KL
{

// The place of the first one that is set, or -1 when the time is over.
int64_t waitForAny(std::initializer_list<const waitable *> list, double seconds);
bool waitFor(const waitable &one, double seconds = -1);
void abortableSleep(double seconds);
void abortableYield();   // for loops that ask again and again

class stopwatch
{
public:
    void start() { start_ = clock::now(); }
    double elapsed() const { return std::chrono::duration<double>(clock::now() - start_).count(); }

private:
    using clock = std::chrono::steady_clock;
    clock::time_point start_ = clock::now();
};

// A wait for descriptors, which the sets hold afterwards as far as they are ready.
class fdSelect : public XWaitSet
{
public:
    bool wait(double seconds);   // false when the time is over
    void waitOrTimeout(double seconds);
};

bool isReadable(int descriptor);
bool isWritable(int descriptor);
void checkDescriptorError(int descriptor);

}   // namespace KL
