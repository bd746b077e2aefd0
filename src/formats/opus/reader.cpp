#include "formats/opus/reader.h"

#include "formats/ogg/channel_order.h"
#include "formats/ogg/comments.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>
#include <string_view>
#include <vector>

static int ReadFile(void *source, unsigned char *buffer, int count)
{
    OggInput &input = *static_cast<OggInput *>(source);
    const size_t read = input.Read(buffer, static_cast<size_t>(count));
    return read == 0 && input.HasFailed ? -1 : static_cast<int>(read);
}

static int SeekFile(void *source, opus_int64 offset, int origin)
{
    return static_cast<OggInput *>(source)->Seek(offset, origin);
}

static opus_int64 TellFile(void *source)
{
    return static_cast<OggInput *>(source)->Tell();
}

int OpusReader::Open(OggInput input)
{
    input_ = std::move(input);
    const OpusFileCallbacks callbacks = {ReadFile, input_.CanSeek() ? SeekFile : nullptr, TellFile, nullptr};
    int error = 0;
    library_.reset(op_open_callbacks(&input_, &callbacks, nullptr, 0, &error));
    if (!library_)
        return std::min(error, -1);
    channels_ = op_channel_count(library_.get(), 0);
    constexpr size_t maxPacketFrames = 5760;
    packet_.resize(maxPacketFrames * static_cast<size_t>(channels_));
    clipState_.assign(static_cast<size_t>(channels_), 0);
    pending_ = 0;
    return 0;
}

// The library also counts the pictures in the comments.
int32_t OpusReader::BitRate() const
{
    constexpr int64_t pageBytes = 65025, pageHeaderBytes = 282;   // of the largest pages
    const int32_t whole = op_bitrate(library_.get(), -1);
    const int64_t frames = op_pcm_total(library_.get(), -1);
    int64_t comments = 0;
    for (int stream = 0; stream < op_link_count(library_.get()); ++stream)
        if (const OpusTags *const tags = op_tags(library_.get(), stream))
            comments =
                std::accumulate(tags->comment_lengths, tags->comment_lengths + tags->comments, comments);
    if (whole <= 0 || frames <= 0)
        return whole;
    comments += comments / pageBytes * pageHeaderBytes;
    return static_cast<int32_t>(std::max<int64_t>(whole - comments * 8 * Rate / frames, 0));
}

// Takes the place of the codec, which would be slow, and notes the widest band of the packets.
static int NoteBand(void *widest, OpusMSDecoder *, void *, const ogg_packet *packet, int, int, int, int)
{
    int &band = *static_cast<int *>(widest);
    band = std::max(band, opus_packet_get_bandwidth(packet->packet));
    return 0;
}

// The packets of opusenc have the full band even if its source had a low rate. But its library resamples the
// audio itself, so the rate that it states is true.
bool OpusReader::FitsInto(uint32_t rate)
{
    constexpr uint32_t fullBandRate = 44100, bandRates[] = {8000, 12000, 16000, 24000, 48000};
    if (rate >= fullBandRate)
        return true;
    if (!input_.CanSeek() || op_link_count(library_.get()) > 1)
        return false;
    if (std::string_view(Tags()->vendor).find("libopusenc") != std::string_view::npos)
        return true;
    if (input_.IsRemote())
        return false;   // each seek would be a request
    constexpr int64_t places = 20, framesAtEach = 3 * Rate;
    int widest = OPUS_BANDWIDTH_NARROWBAND;
    int64_t count = 0;   // of frames, or an error
    op_set_decode_callback(library_.get(), NoteBand, &widest);
    for (int64_t place = 0; place < places && count >= 0; ++place) {
        count = Seek(Frames() * place / places) ? 1 : -1;
        for (int64_t frames = 0; frames < framesAtEach && count > 0; frames += count)
            count = DecodePacket();
    }
    op_set_decode_callback(library_.get(), nullptr, nullptr);
    if (!Seek(0))
        throw std::runtime_error("Error reading file.");
    return count >= 0 && rate >= bandRates[widest - OPUS_BANDWIDTH_NARROWBAND];
}

bool OpusReader::HasFurtherTags()
{
    return HaveOtherComments(op_link_count(library_.get()),
                             [this](int stream) { return op_tags(library_.get(), stream); });
}

// Returns the number of frames, 0 at the end, or the error.
int OpusReader::DecodePacket()
{
    const int frames =
        op_read_float(library_.get(), packet_.data(), static_cast<int>(packet_.size()), nullptr);
    if (frames <= 0)
        return frames;
    if (op_channel_count(library_.get(), -1) != channels_)
        return FormatChanged;
    if (ClipsSoftly)
        opus_pcm_soft_clip(packet_.data(), frames, channels_, clipState_.data());
    taken_ = 0;
    pending_ = frames;
    return frames;
}

int64_t OpusReader::Read(float *samples, int64_t frames)
{
    if (pending_ == 0)
        if (const int count = DecodePacket(); count <= 0)
            return count;
    const auto channels = static_cast<size_t>(channels_);
    const int64_t count = std::min(pending_, frames);
    const float *from = &packet_[static_cast<size_t>(taken_) * channels];
    for (int64_t frame = 0; frame < count; ++frame, from += channels, samples += channels)
        for (size_t channel = 0; channel < channels; ++channel)
            samples[channel] = from[OggChannel(channels, channel)];
    taken_ += count;
    pending_ -= count;
    return count;
}

// After a seek, the output of the Opus decoder differs from continuous decoding at first. So this decodes 640
// ms more.
bool OpusReader::Seek(int64_t frame)
{
    constexpr int64_t leadIn = Rate * 64 / 100;
    const int64_t start = std::max<int64_t>(frame - leadIn, 0);
    pending_ = 0;
    if (op_pcm_seek(library_.get(), start) != 0)
        return false;
    for (int64_t skip = frame - start; skip > 0; skip -= taken_) {
        if (DecodePacket() <= 0)
            return false;
        taken_ = std::min(skip, pending_);
        pending_ -= taken_;
    }
    return true;
}
