#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <set>

#include <poll.h>

// Small operations on file descriptors. Times are milliseconds; a hang-up counts as readable, so that a
// reader notices the end of its writer.

constexpr uint32_t WaitForever = 0xFFFFFFFF;

// The end of a time limit.
class Deadline
{
public:
    explicit Deadline(uint32_t timeoutMs) : timeoutMs_(timeoutMs) {}
    uint32_t Left() const;   // milliseconds, 0 when the time is over

private:
    uint32_t timeoutMs_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

int WaitReadable(int descriptor, uint32_t timeoutMs);   // 1 readable, 0 out of time, -1 error
int WaitWritable(int descriptor, uint32_t timeoutMs);
bool IsReadableNow(int descriptor);
bool IsWritableNow(int descriptor);
// poll that a signal does not cut short.
int PollFor(pollfd *entries, size_t count, uint32_t timeoutMs);

bool SetNonBlocking(int descriptor);
int DuplicateDescriptor(int descriptor);   // closed on exec; -1 stays -1

// A pipe, read end first, closed on exec. Its ends never take the numbers of the standard streams.
bool CreatePipe(int ends[2], bool nonBlocking = false);
void EnlargePipe(int descriptor);        // so that both sides wait less often; where that can't be, it stays
void CloseDescriptor(int &descriptor);   // leaves -1
bool WriteAll(int descriptor, const void *bytes, size_t count);

// Descriptors to wait for. Afterwards each set holds those that are ready in its way.
class XWaitSet
{
public:
    std::set<int> Read;
    std::set<int> Write;
    std::set<int> Error;

    // What poll answers; -1 waits for ever. After a failure, also an interruption, the sets are empty.
    int Wait(int timeoutMs);
};
