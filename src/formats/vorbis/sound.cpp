/*
 * Decodes Vorbis from an XMediaFile into interleaved float samples. Callbacks translate the C
 * interface of libvorbisfile to the methods of the media file, which the caller owns and must keep
 * alive until Close. Read stops with FormatChanged when a following stream has another format than
 * the one found by Open.
 */
#include "formats/vorbis/sound.h"

#include "formats/ogg/channel_order.h"

#include <algorithm>

static size_t ReadFile(void *buffer, size_t size, size_t count, void *file)
{
    return size == 0 ? 0 : static_cast<XMediaFile *>(file)->Read(buffer, size * count) / size;
}

static int SeekFile(void *file, ogg_int64_t offset, int origin)
{
    using Where = XMediaFile::Where;
    XMediaFile &media = *static_cast<XMediaFile *>(file);
    const Where where = origin == SEEK_SET ? Where::Start : origin == SEEK_CUR ? Where::Current : Where::End;
    // The library tries a seek while opening and treats the source as a live stream if it gets -1.
    return media.CanSeek() && media.Seek(offset, where) ? 0 : -1;
}

static long TellFile(void *file)
{
    return static_cast<XMediaFile *>(file)->Tell();
}

int VorbisSound::Open(XMediaFile &file, std::string_view start)
{
    Close();
    const int error = ov_open_callbacks(&file, &library_, start.data(), static_cast<long>(start.size()),
                                        {ReadFile, SeekFile, nullptr, TellFile});
    // After a failed open, the library has already released its state, so Close must not call
    // ov_clear.
    isOpen_ = error == 0;
    if (isOpen_) {
        channels_ = Info().channels;
        rate_ = Info().rate;
    }
    return error;
}

void VorbisSound::Close()
{
    if (isOpen_)
        ov_clear(&library_);
    isOpen_ = false;
}

int64_t VorbisSound::Read(float *samples, int64_t frames)
{
    float **planes;
    int link;
    // The limit of 1 << 20 frames keeps the conversion to int from overflowing. Fewer frames than
    // requested may be returned.
    const long count =
        ov_read_float(&library_, &planes, static_cast<int>(std::min<int64_t>(frames, 1 << 20)), &link);
    if (count <= 0)
        return count;
    if (Info().channels != channels_ || Info().rate != rate_)
        return FormatChanged;
    const auto channels = static_cast<size_t>(channels_);
    for (size_t channel = 0; channel < channels; ++channel) {
        const float *const from = planes[OggChannel(channels, channel)];
        // Planes become interleaved samples: in stereo, frame 2 of channel 1 goes to samples[2 * 2
        // + 1], which is samples[5].
        for (size_t frame = 0; frame < static_cast<size_t>(count); ++frame)
            samples[frame * channels + channel] = from[frame];
    }
    return count;
}
