/*
 * Moves samples from a producer through a ring buffer to the sound device. Write appends bytes
 * under the mutex and advances bytesWritten_. The device thread in FeedDevice prepares a chunk
 * with the mutex released, hands it to the device and then advances bytesRead_. Both counters grow
 * from Open on, so their difference is the fill level and their remainder by the buffer size is a
 * place in the buffer. A failure on the device thread is stored in error_ and thrown by a later
 * call of the producer.
 */
#include "playback/audio_output.h"

#include "platform/process.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{

constexpr std::chrono::milliseconds PollInterval(10);
constexpr uint32_t ChunksPerSecond = 50;

bool IsValid(const STAudioOutputFormat &format)
{
    // Integer samples may have 8, 16, 24 or 32 bits, float samples only 32. The lower limit of the
    // sample rate also keeps the chunk in FeedDevice from being empty: 1000 / 50 is 20 frames.
    const uint32_t bits = format.BitsPerSample;
    return format.SampleRate >= 1000 && format.SampleRate <= 1000000 && format.Channels >= 1 &&
           format.Channels <= 256 && format.ChannelMask != 0 &&
           (bits == 32 || (!format.IsFloat && (bits == 8 || bits == 16 || bits == 24)));
}

// Samples are little-endian in the whole engine.
void ScaleSample(uint8_t *sample, const STAudioOutputFormat &format, int percent)
{
    const uint32_t size = format.BitsPerSample / 8;
    if (format.IsFloat) {
        float value;
        std::memcpy(&value, sample, size);
        value *= static_cast<float>(percent) / 100;
        std::memcpy(sample, &value, size);
    } else if (size == 1) {
        *sample = static_cast<uint8_t>(128 + std::lround((*sample - 128) * percent / 100.0));
    } else {
        int32_t value = 0;
        std::memcpy(&value, sample, size);
        // Shifting left and back extends the sign of short samples. The 24-bit sample 0x00FFFFFF
        // becomes 0xFFFFFF00 and then -1; without this it would be scaled as 16777215.
        const uint32_t unused = 32 - format.BitsPerSample;
        value = static_cast<int32_t>(std::lround((value << unused >> unused) * (percent / 100.0)));
        std::memcpy(sample, &value, size);
    }
}

// Copies frames for the device: reorders the channels and applies the volume.
void PrepareFrames(const uint8_t *source, size_t frames, const STAudioOutputFormat &format,
                   const std::vector<uint32_t> &order, int percent, uint8_t *target)
{
    const uint32_t size = format.BitsPerSample / 8;
    for (size_t frame = 0; frame < frames; ++frame, source += format.FrameBytes()) {
        // Each entry of order is the source channel for the next target position. With {1, 0} and
        // 16 bits, bytes 2 and 3 of a frame are copied first.
        for (const uint32_t channel : order) {
            std::memcpy(target, source + channel * size, size);
            if (percent != 100)
                ScaleSample(target, format, percent);
            target += size;
        }
    }
}

}   // namespace

void clAudioOutput::Open(const STAudioOutputFormat &format, double bufferSeconds)
{
    // This joins the old device thread, which reads format_ without the mutex. Only then may
    // format_ change.
    Close();
    if (!IsValid(format))
        throw std::runtime_error("Invalid audio stream format");
    // If the device can't be opened, the exception leaves the output closed, with an empty ring
    // buffer and no thread.
    SoundDevice device(format);
    format_ = format;
    bufferSeconds_ = bufferSeconds;
    const auto frames = static_cast<size_t>(std::max(std::lround(format.SampleRate * bufferSeconds), 32L));

    const std::lock_guard lock(mutex_);
    // The size is a multiple of the frame size, so a frame never wraps around the end and
    // PrepareFrames can read it in one piece.
    ringBuffer_.resize(frames * format.FrameBytes());
    deviceThread_ = std::thread([this, device = std::move(device)]() mutable {
        SetCurrentThreadName("audio output");
        try {
            FeedDevice(device);
        } catch (const std::exception &failure) {
            // Make room in the ring buffer, so that the producer calls Write again, which throws this error.
            const std::lock_guard failed(mutex_);
            error_ = failure.what();
            bytesRead_ = bytesWritten_;
            framesInDevice_ = 0;
        }
    });
}

bool clAudioOutput::TryOpen(const STAudioOutputFormat &format)
{
    try {
        Open(format, DefaultBufferSeconds);
        return true;
    } catch (const std::exception &failure) {
        // After a rejected format or device the ring buffer is empty, so ThrowIfFailed ignores
        // this text and only GetErrorText returns it.
        const std::lock_guard lock(mutex_);
        error_ = failure.what();
        return false;
    }
}

bool clAudioOutput::OpenPCM(uint32_t channels, uint32_t sampleRate, uint32_t bitsPerSample)
{
    return TryOpen(
        {sampleRate, bitsPerSample, channels, DefaultChannelMask(static_cast<uint16_t>(channels))});
}

bool clAudioOutput::OpenForStream(const STQxAudioInfo &info)
{
    const XWaveFormat wave(info);
    return TryOpen(
        {wave->nSamplesPerSec, wave->wBitsPerSample, wave->nChannels, SpeakersOf(wave), wave.IsFloat()});
}

XStr clAudioOutput::GetErrorText() const
{
    const std::lock_guard lock(mutex_);
    return XStr::FromUTF8(error_);
}

void clAudioOutput::Restart()
{
    // The thread stays joinable after it has ended with an error, so this also reopens a device
    // that failed.
    if (deviceThread_.joinable())
        Open(format_, bufferSeconds_);
}

void clAudioOutput::Close()
{
    std::unique_lock lock(mutex_);
    if (deviceThread_.joinable()) {
        closing_ = true;
        stateChanged_.notify_all();
        // FeedDevice needs the mutex to see closing_ and to leave its loop. Joining with the mutex
        // held would deadlock.
        lock.unlock();
        deviceThread_.join();
        lock.lock();
    }
    ringBuffer_.clear();
    bytesWritten_ = bytesRead_ = framesInDevice_ = 0;
    // paused_ is not reset, so a pause set before Open holds for the new stream too.
    started_ = closing_ = false;
    error_.clear();
}

void clAudioOutput::ThrowIfFailed() const
{
    const std::lock_guard lock(mutex_);
    if (!ringBuffer_.empty() && !error_.empty())
        throw std::runtime_error(error_);
}

uint64_t clAudioOutput::Write(const void *bytes, uint64_t count)
{
    ThrowIfFailed();
    const std::lock_guard lock(mutex_);
    count = std::min(count, ringBuffer_.size() - (bytesWritten_ - bytesRead_));
    // This also covers a closed output, whose buffer size of 0 must not reach the modulo below.
    if (count == 0)
        return 0;
    // The copy is split where the buffer ends. With a size of 100, 90 bytes written and 40 read, a
    // request for 70 is cut to 50: 10 go to offset 90 and 40 to the start.
    const uint64_t offset = bytesWritten_ % ringBuffer_.size(),
                   first = std::min(count, ringBuffer_.size() - offset);
    std::memcpy(ringBuffer_.data() + offset, bytes, first);
    std::memcpy(ringBuffer_.data(), static_cast<const uint8_t *>(bytes) + first, count - first);
    bytesWritten_ += count;
    // Once set, started_ stays set when the buffer runs empty, so playback then goes on with the
    // next whole frame instead of waiting for half a buffer.
    started_ |= bytesWritten_ >= ringBuffer_.size() / 2;
    stateChanged_.notify_all();
    return count;
}

void clAudioOutput::Flush()
{
    ThrowIfFailed();
    const std::lock_guard lock(mutex_);
    // Audio shorter than half the buffer would otherwise never start.
    started_ = true;
    stateChanged_.notify_all();
}

uint64_t clAudioOutput::GetFreeBytes() const
{
    const std::lock_guard lock(mutex_);
    return ringBuffer_.size() - (bytesWritten_ - bytesRead_);
}

double clAudioOutput::GetBufferedSeconds() const
{
    const std::lock_guard lock(mutex_);
    if (ringBuffer_.empty())
        return 0;
    // The device still plays the samples that it has received after a pause begins, so they
    // do not count as buffered.
    const uint64_t frames =
        (bytesWritten_ - bytesRead_) / format_.FrameBytes() + (paused_ ? 0 : framesInDevice_);
    return static_cast<double>(frames) / format_.SampleRate;
}

void clAudioOutput::SetPaused(bool paused)
{
    const std::lock_guard lock(mutex_);
    // Only a real change from paused to running starts playback, and only if something has been
    // written.
    started_ |= paused_ && !paused && bytesWritten_ > 0;
    paused_ = paused;
    stateChanged_.notify_all();
}

void clAudioOutput::SetVolumePercent(int percent)
{
    // The limits keep scaled samples within their range. The device thread reads the value once
    // per chunk.
    volumePercent_ = std::clamp(percent, 0, 100);
}

bool clAudioOutput::CanPlay() const
{
    // The caller must hold the mutex. An incomplete frame stays in the buffer until the rest of it
    // arrives.
    return started_ && !paused_ && bytesWritten_ - bytesRead_ >= format_.FrameBytes();
}

// During a pause, the device plays the samples that it has received and then nothing. This works with every
// device and loses no sample.
void clAudioOutput::FeedDevice(SoundDevice &device)
{
    const uint64_t frameBytes = format_.FrameBytes();
    XMem chunk(format_.SampleRate / ChunksPerSecond * frameBytes);
    std::unique_lock lock(mutex_);
    while (!closing_) {
        const uint64_t offset = bytesRead_ % ringBuffer_.size();
        const uint64_t available =
            std::min({bytesWritten_ - bytesRead_, ringBuffer_.size() - offset, uint64_t{chunk.size()}});
        const size_t frames = CanPlay() ? available / frameBytes : 0;
        lock.unlock();   // the producer does not overwrite samples that have not been read yet

        size_t framesWritten = 0;
        if (frames > 0) {
            PrepareFrames(ringBuffer_.data() + offset, frames, format_, device.ChannelOrder(), volumePercent_,
                          chunk.data());
            // The device may take fewer frames than offered. The others stay in the ring buffer
            // and are prepared again in a later round.
            framesWritten = device.Write(chunk.data(), frames);
        } else {
            device.PlayRemaining();
        }
        const size_t pending = device.PendingFrames();

        lock.lock();
        // Advancing bytesRead_ frees the space for Write, so it must not happen before the samples
        // have been copied out.
        bytesRead_ += framesWritten * frameBytes;
        framesInDevice_ = pending;
        // With nothing to play and nothing pending, the thread sleeps until a notification. While
        // the device is still playing its rest or has no room, it polls, so that framesInDevice_
        // stays current. After a successful write it continues at once.
        if (frames == 0 && pending == 0)
            stateChanged_.wait(lock, [this] { return closing_ || CanPlay(); });
        else if (framesWritten == 0)
            stateChanged_.wait_for(lock, PollInterval);
    }
}
