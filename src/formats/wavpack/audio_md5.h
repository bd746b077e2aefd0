#pragma once

#include "core/md5.h"
#include "core/memory.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>

// Computes the MD5 sum of audio in its own thread, since it would otherwise add a tenth to the time of a
// conversion.
class AudioMD5
{
public:
    using Digest = std::array<uint8_t, 16>;

    AudioMD5();
    ~AudioMD5() { Finish(); }
    AudioMD5(const AudioMD5 &) = delete;
    AudioMD5 &operator=(const AudioMD5 &) = delete;

    void Add(const void *bytes, size_t size);
    Digest Finish();

private:
    void Run();

    MD5Context context_;
    std::mutex mutex_;   // guards pending_ and ended_
    XMem pending_;
    bool ended_ = false;
    std::condition_variable changed_;
    std::thread thread_;
};
