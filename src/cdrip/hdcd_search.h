#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"

#include <span>

// Finds out whether the audio of a track contains HDCD signalling. The audio itself stays as it was read.
class HDCDSearch
{
public:
    void Add(std::span<const uint8_t> samples);
    // Call this after the whole track was added. Throws std::runtime_error if the audio could not be
    // searched, and KL::user_abort if the thread is aborted.
    bool Find();

private:
    XTempFile path_{"hdcd"};
    XFile samples_;
    bool isComplete_ = samples_.Create(path_);
};
