#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <set>

#include <poll.h>

// Functions that wait for file descriptors, and write to them. Times are in milliseconds. A closed pipe
// counts as readable, so that the reader notices it.

constexpr uint32_t WaitForever = 0xFFFFFFFF;

// Measures a timeout.
class Deadline
{
public:
    explicit Deadline(uint32_t timeoutMs) : timeoutMs_(timeoutMs) {}
    uint32_t Left() const;   // remaining milliseconds, 0 after the timeout

private:
    uint32_t timeoutMs_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

int WaitReadable(int descriptor, uint32_t timeoutMs);   // 1 if readable, 0 after the timeout, -1 on error
int WaitWritable(int descriptor, uint32_t timeoutMs);
bool IsReadableNow(int descriptor);
bool IsWritableNow(int descriptor);
// Calls poll() again if a signal interrupts it.
int PollFor(pollfd *entries, size_t count, uint32_t timeoutMs);

void EnlargePipe(int descriptor);   // a larger buffer means fewer waits; failing to enlarge it is no error
bool WriteAll(int descriptor, const void *bytes, size_t count);

// A set of descriptors to wait for. After the wait, it holds only those that are ready.
class XWaitSet
{
public:
    std::set<int> Read;
    std::set<int> Write;
    std::set<int> Error;

    // Returns the result of poll(); -1 waits forever. After an error or a signal, the sets are empty.
    int Wait(int timeoutMs);
};
