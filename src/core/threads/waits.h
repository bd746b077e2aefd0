#pragma once

#include "core/threads/abort.h"

#include <chrono>
#include <initializer_list>

// Waits that throw user_abort if the thread is aborted. Times are in seconds; negative ones wait forever.

namespace KL
{

// Returns the index of the first one that is set, or -1 after the timeout.
int64_t waitForAny(std::initializer_list<const waitable *> list, double seconds);
bool waitFor(const waitable &one, double seconds = -1);
void abortableSleep(double seconds);
void abortableYield();   // for loops that check a condition repeatedly

class stopwatch
{
public:
    void start() { start_ = clock::now(); }
    double elapsed() const { return std::chrono::duration<double>(clock::now() - start_).count(); }

private:
    using clock = std::chrono::steady_clock;
    clock::time_point start_ = clock::now();
};

// Waits for descriptors. After the wait, the sets hold those that are ready.
class fdSelect : public XWaitSet
{
public:
    bool wait(double seconds);   // returns false after the timeout
    void waitOrTimeout(double seconds);
};

bool isReadable(int descriptor);
bool isWritable(int descriptor);
void checkDescriptorError(int descriptor);

}   // namespace KL
