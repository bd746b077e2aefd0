#include "platform/sound_device.h"

#include <algorithm>
#include <numeric>
#include <string>

#include <alsa/asoundlib.h>

namespace
{

// This must be short, because a pause or a change of the volume is heard only after this time.
constexpr unsigned LatencyMicroseconds = 120'000;

// In the order of the bits in a WAVE channel mask.
constexpr unsigned Speakers[] = {SND_CHMAP_FL,  SND_CHMAP_FR,  SND_CHMAP_FC,  SND_CHMAP_LFE, SND_CHMAP_RL,
                                 SND_CHMAP_RR,  SND_CHMAP_FLC, SND_CHMAP_FRC, SND_CHMAP_RC,  SND_CHMAP_SL,
                                 SND_CHMAP_SR,  SND_CHMAP_TC,  SND_CHMAP_TFL, SND_CHMAP_TFC, SND_CHMAP_TFR,
                                 SND_CHMAP_TRL, SND_CHMAP_TRC, SND_CHMAP_TRR};
// The assumed channel order of devices that don't report it.
constexpr unsigned UsualOrder[] = {SND_CHMAP_FL, SND_CHMAP_FR,  SND_CHMAP_RL, SND_CHMAP_RR,
                                   SND_CHMAP_FC, SND_CHMAP_LFE, SND_CHMAP_SL, SND_CHMAP_SR};

void Check(int status, const char *what)
{
    if (status < 0)
        throw std::runtime_error("Audio output error #" + std::to_string(status) + "\n" + what + " (" +
                                 snd_strerror(status) + ").");
}

snd_pcm_format_t SampleFormat(const STAudioOutputFormat &format)
{
    if (format.IsFloat)
        return SND_PCM_FORMAT_FLOAT_LE;
    constexpr snd_pcm_format_t integers[] = {SND_PCM_FORMAT_U8, SND_PCM_FORMAT_S16_LE, SND_PCM_FORMAT_S24_3LE,
                                             SND_PCM_FORMAT_S32_LE};
    return integers[format.BitsPerSample / 8 - 1];
}

std::vector<unsigned> ListSpeakers(const STAudioOutputFormat &format)
{
    std::vector<unsigned> speakers;
    for (size_t bit = 0; bit < std::size(Speakers) && speakers.size() < format.Channels; ++bit)
        if (format.ChannelMask >> bit & 1)
            speakers.push_back(Speakers[bit]);
    if (speakers.size() < format.Channels)
        throw std::runtime_error("Unsupported audio stream format");
    return speakers;
}

std::vector<unsigned> ListSpeakers(snd_pcm_t *pcm)
{
    const std::unique_ptr<snd_pcm_chmap_t, void (*)(void *)> map(snd_pcm_get_chmap(pcm), free);
    if (!map)
        return {std::begin(UsualOrder), std::end(UsualOrder)};
    return {map->pos, map->pos + map->channels};
}

// Assigns each channel to its speaker. Channels without a speaker use the remaining ones.
std::vector<uint32_t> MatchSpeakers(const std::vector<unsigned> &stream, const std::vector<unsigned> &device)
{
    std::vector<uint32_t> order(stream.size());
    std::iota(order.begin(), order.end(), 0);
    for (size_t place = 0; place < std::min(stream.size(), device.size()); ++place) {
        const auto found =
            std::ranges::find_if(order, [&](uint32_t channel) { return stream[channel] == device[place]; });
        if (found != order.end())
            std::swap(*found, order[place]);
    }
    return order;
}

}   // namespace

SoundDevice::SoundDevice(const STAudioOutputFormat &format) : pcm_(nullptr, snd_pcm_close)
{
    const std::vector<unsigned> speakers = ListSpeakers(format);
    snd_pcm_t *pcm = nullptr;
    Check(snd_pcm_open(&pcm, "default", SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK),
          "No sound device could be opened");
    pcm_.reset(pcm);
    Check(snd_pcm_set_params(pcm, SampleFormat(format), SND_PCM_ACCESS_RW_INTERLEAVED, format.Channels,
                             format.SampleRate, true, LatencyMicroseconds),
          "The sound device does not play this format");
    channelOrder_ = MatchSpeakers(speakers, ListSpeakers(pcm));
}

size_t SoundDevice::Write(const void *frames, size_t count)
{
    const snd_pcm_sframes_t written = snd_pcm_writei(pcm_.get(), frames, count);
    // After a buffer underrun (as after each pause) or a suspend, the device must be prepared again.
    if (written < 0 && written != -EAGAIN)
        Check(snd_pcm_recover(pcm_.get(), static_cast<int>(written), true), "The sound device has failed");
    return written < 0 ? 0 : static_cast<size_t>(written);
}

void SoundDevice::PlayRemaining()
{
    if (snd_pcm_state(pcm_.get()) == SND_PCM_STATE_PREPARED && PendingFrames() > 0)
        snd_pcm_start(pcm_.get());
}

size_t SoundDevice::PendingFrames()
{
    snd_pcm_sframes_t delay = 0;
    // After an underrun, some devices still report their last delay.
    if (snd_pcm_delay(pcm_.get(), &delay) != 0 || snd_pcm_state(pcm_.get()) == SND_PCM_STATE_XRUN)
        return 0;
    return static_cast<size_t>(std::max<snd_pcm_sframes_t>(delay, 0));
}
