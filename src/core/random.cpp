/*
 * Draws ids directly from the system, and other numbers from one generator that all threads share
 * under a mutex.
 */
#include "core/random.h"

#include <algorithm>
#include <mutex>
#include <random>
#include <system_error>

#include <sys/random.h>

static void FillFromSystem(void *bytes, size_t count)
{
    // getrandom() can be interrupted or deliver fewer bytes than requested, so the loop continues
    // with the rest.
    for (auto next = static_cast<char *>(bytes); count > 0;) {
        const ssize_t filled = getrandom(next, count, 0);
        if (filled < 0 && errno != EINTR)
            throw std::system_error(errno, std::generic_category(), "no random numbers");
        if (filled > 0) {
            next += filled;
            count -= static_cast<size_t>(filled);
        }
    }
}

uint32_t XRandom::Next(uint32_t range)
{
    static std::mutex mutex;
    static std::mt19937 generator{std::random_device{}()};
    const std::lock_guard lock(mutex);
    const auto number = static_cast<uint32_t>(generator());
    // Scales the number instead of taking a remainder: 2^31 with a range of 10 gives 5. The result
    // stays below range, because number is below 2^32.
    return range == 0 ? number : static_cast<uint32_t>(static_cast<uint64_t>(number) * range >> 32);
}

XStr MakeRandomHexId()
{
    uint8_t bytes[16];
    FillFromSystem(bytes, sizeof bytes);
    return XStr::FromBytesHex(bytes, sizeof bytes);
}
