#pragma once

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <vector>

struct STAudioOutputFormat {
    uint32_t SampleRate = 0;
    uint32_t BitsPerSample = 0;   // 8 (unsigned), 16, 24 or 32
    uint32_t Channels = 0;
    uint32_t ChannelMask = 0;   // the speakers, as WAVE files name them
    bool IsFloat = false;

    uint32_t FrameBytes() const { return BitsPerSample / 8 * Channels; }
};

// ALSA's default device. Once it is open no call waits. Failures are thrown as std::runtime_error.
class SoundDevice
{
public:
    explicit SoundDevice(const STAudioOutputFormat &format);

    // For each place in the device's frames, which channel of the format belongs there.
    const std::vector<uint32_t> &ChannelOrder() const { return channelOrder_; }
    size_t Write(const void *frames, size_t count);   // returns how many it had room for
    void PlayRest();          // starts a device that still waits for its buffer to fill
    size_t PendingFrames();   // written, but not yet heard

private:
    std::unique_ptr<struct _snd_pcm, int (*)(_snd_pcm *)> pcm_;
    std::vector<uint32_t> channelOrder_;
};
