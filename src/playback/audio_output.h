#pragma once

#include "audio/wave_format.h"
#include "platform/sound_device.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

// Plays interleaved samples. The caller writes them to a ring buffer, and a separate thread passes
// them to the sound device. Playback starts when the buffer is half full, on Flush, or at the end of a
// pause. No function waits for playback. The volume may be set from any thread; all other functions
// are called on one thread.
class clAudioOutput
{
public:
    static constexpr double DefaultBufferSeconds = 10;

    ~clAudioOutput() { Close(); }

    // Open, Restart, Write, Flush and ThrowIfFailed throw std::runtime_error with a message for the user.
    void Open(const STAudioOutputFormat &format, double bufferSeconds);
    bool OpenPCM(uint32_t channels, uint32_t sampleRate, uint32_t bitsPerSample);
    bool OpenForStream(const STQxAudioInfo &info);
    // Why OpenPCM or OpenForStream returned false, or why the device failed later.
    XStr GetErrorText() const;
    void Restart();   // discards samples that have not been played; keeps pause and volume
    void Close();

    uint64_t Write(const void *bytes, uint64_t count);   // returns how many bytes there was room for
    void Flush();   // marks the end of the audio, so that all of it is played
    void ThrowIfFailed() const;
    uint64_t GetFreeBytes() const;
    double GetBufferedSeconds() const;   // written, but not played yet

    void SetPaused(bool paused);
    void SetVolumePercent(int percent);
    int GetVolumePercent() const { return volumePercent_; }

private:
    bool TryOpen(const STAudioOutputFormat &format);
    void FeedDevice(SoundDevice &device);
    bool CanPlay() const;

    STAudioOutputFormat format_;
    double bufferSeconds_ = 0;
    std::atomic<int> volumePercent_ = 100;

    mutable std::mutex mutex_;   // guards the members below
    std::condition_variable stateChanged_;
    XMem ringBuffer_;             // whole frames; empty while closed
    uint64_t bytesWritten_ = 0;   // since Open; minus bytesRead_, it is the content of the buffer
    uint64_t bytesRead_ = 0;
    size_t framesInDevice_ = 0;
    bool started_ = false;
    bool paused_ = false;
    bool closing_ = false;
    std::string error_;

    std::thread deviceThread_;
};
