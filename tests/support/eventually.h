#pragma once

#include <chrono>
#include <functional>
#include <thread>

// Waits for the condition. Returns false if it is still not met after a minute.
inline bool Eventually(const std::function<bool()> &condition)
{
    for (int tries = 0; tries < 12'000; ++tries) {
        if (condition())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}
