/*
 * Decodes Vorbis into interleaved float samples, with libvorbisfile pulling its bytes from input_
 * through three callbacks. Open records the channels and the rate of the first stream, and Read
 * compares them after each block, as a later stream may differ. A failed input and invalid
 * codebooks are remembered between calls, since the library's own results don't tell enough.
 */
#include "formats/vorbis/reader.h"

#include "formats/ogg/channel_order.h"
#include "formats/ogg/comments.h"

#include <algorithm>
#include <cerrno>

// If no bytes are returned, the library assumes the end of the file, unless errno is set.
static size_t ReadFile(void *buffer, size_t size, size_t count, void *source)
{
    OggInput &input = *static_cast<OggInput *>(source);
    // The library expects a count of items, not bytes. A size of 0 must not reach the division.
    const size_t read = size == 0 ? 0 : input.Read(buffer, size * count) / size;
    // Setting 0 matters too: a stale errno would turn a normal end of the file into a read error.
    errno = read == 0 && input.HasFailed ? EIO : 0;
    return read;
}

static int SeekFile(void *source, ogg_int64_t offset, int origin)
{
    return static_cast<OggInput *>(source)->Seek(offset, origin);
}

static long TellFile(void *source)
{
    return static_cast<OggInput *>(source)->Tell();
}

int VorbisReader::Open(OggInput input, std::string_view start)
{
    Close();
    input_ = std::move(input);
    // The library keeps the address of input_ until ov_clear, so the data must stay in this
    // member. Without a close callback, ov_clear leaves the input alone.
    const int error = ov_open_callbacks(&input_, &library_, start.data(), static_cast<long>(start.size()),
                                        {ReadFile, SeekFile, nullptr, TellFile});
    isOpen_ = error == 0;
    isBroken_ = false;
    if (isOpen_) {
        channels_ = Info().channels;
        rate_ = Info().rate;
    }
    return error;
}

void VorbisReader::Close()
{
    if (isOpen_)
        ov_clear(&library_);
    isOpen_ = false;
}

bool VorbisReader::HasFurtherTags()
{
    return HaveOtherComments(static_cast<int>(ov_streams(&library_)),
                             [this](int stream) { return ov_comment(&library_, stream); });
}

int64_t VorbisReader::Read(float *samples, int64_t frames)
{
    if (isBroken_)
        return OV_EBADLINK;
    float **planes;
    int link;
    const long count =
        ov_read_float(&library_, &planes, static_cast<int>(std::min<int64_t>(frames, 1 << 20)), &link);
    isBroken_ = count == OV_EBADLINK;
    // A count of 0 means the end only if the input didn't fail.
    if (count <= 0)
        return count == 0 && input_.HasFailed ? OV_EREAD : count;
    if (Info().channels != channels_ || Info().rate != rate_)
        return FormatChanged;
    const auto channels = static_cast<size_t>(channels_);
    for (size_t channel = 0; channel < channels; ++channel) {
        const float *const from = planes[OggChannel(channels, channel)];
        for (size_t frame = 0; frame < static_cast<size_t>(count); ++frame)
            samples[frame * channels + channel] = from[frame];
    }
    return count;
}

bool VorbisReader::Seek(int64_t frame)
{
    input_.HasFailed = false;
    const int error = isBroken_ ? OV_EBADLINK : ov_pcm_seek(&library_, frame);
    // Once set, the flag survives further seeks, because the error is then OV_EBADLINK again. Only
    // Open resets it.
    isBroken_ = error == OV_EBADLINK;
    return error == 0;
}
