#pragma once

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <vector>

struct STAudioOutputFormat {
    uint32_t SampleRate = 0;
    uint32_t BitsPerSample = 0;   // 8 (unsigned), 16, 24 or 32
    uint32_t Channels = 0;
    uint32_t ChannelMask = 0;   // a WAVE channel mask
    bool IsFloat = false;

    uint32_t FrameBytes() const { return BitsPerSample / 8 * Channels; }
};

// Plays audio on ALSA's default device. Only opening it can block. Errors are thrown as std::runtime_error.
class SoundDevice
{
public:
    explicit SoundDevice(const STAudioOutputFormat &format);

    // For each channel of the device, the channel of the format that belongs there.
    const std::vector<uint32_t> &ChannelOrder() const { return channelOrder_; }
    size_t Write(const void *frames, size_t count);   // returns the number of accepted frames
    void PlayRemaining();                             // starts playback even if the buffer is not full
    size_t PendingFrames();                           // frames that were written but not yet played

private:
    std::unique_ptr<struct _snd_pcm, int (*)(_snd_pcm *)> pcm_;
    std::vector<uint32_t> channelOrder_;
};
