#pragma once

#include "audio/wave_format.h"
#include "platform/sound_device.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

// Plays interleaved samples: a ring buffer that one producer fills and a thread of its own hands to the sound
// device. Sound starts when the ring is half full, on Flush, or at the end of a pause. No call waits for the
// sound. The volume may be set from any thread; everything else belongs to the producer.
class clAudioOutput
{
public:
    static constexpr double DefaultBufferSeconds = 10;

    ~clAudioOutput() { Close(); }

    // Open, Restart, Write, Flush and CheckDevice throw std::runtime_error, with a text for the user.
    void Open(const STAudioOutputFormat &format, double bufferSeconds);
    bool OpenPCM(uint32_t channels, uint32_t sampleRate, uint32_t bitsPerSample);
    bool OpenForStream(const STQxAudioInfo &info);
    XStr GetErrorText() const;   // why one of these two returned false, or the device failed later
    void Restart();              // drops what has not been heard; the pause and the volume stay
    void Close();

    uint64_t Write(const void *bytes, uint64_t count);   // returns how many there was room for
    void Flush();                                        // no more will come: plays what there is
    void CheckDevice() const;
    uint64_t GetFreeBytes() const;
    double GetBufferedSeconds() const;   // written, but not yet heard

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

    mutable std::mutex mutex_;   // guards what follows
    std::condition_variable changed_;
    XMem ring_;                   // whole frames; empty while closed
    uint64_t bytesWritten_ = 0;   // both since Open: their difference is what the ring holds
    uint64_t bytesTaken_ = 0;
    size_t framesInDevice_ = 0;
    bool started_ = false;
    bool paused_ = false;
    bool closing_ = false;
    std::string error_;

    std::thread feeder_;
};
