#pragma once

#include "core/md5.h"
#include "core/memory.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>

// The MD5 of audio, computed while the next of it is decoded or encoded: it would take a tenth of the time.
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
    std::mutex mutex_;   // of the next two
    XMem pending_;
    bool ended_ = false;
    std::condition_variable changed_;
    std::thread thread_;
};
