#include "formats/mp3/mpeg_decoder.h"

#include <cstdio>

static mpg123_ssize_t ReadInput(void *input, void *buffer, size_t count)
{
    MPEGInput &from = *static_cast<MPEGInput *>(input);
    const size_t read = from.Read(buffer, count);
    return read == 0 && from.HasFailed() ? -1 : static_cast<mpg123_ssize_t>(read);
}

static off_t SeekInput(void *input, off_t offset, int origin)
{
    MPEGInput &in = *static_cast<MPEGInput *>(input);
    const int64_t position = offset + (origin == SEEK_CUR ? in.Tell() : origin == SEEK_END ? in.Size() : 0);
    if (!in.CanSeek() || position < 0)
        return -1;
    in.Seek(position);
    return position;
}

bool MPEGDecoder::Open(MPEGInput *input)
{
    // After a seek, this number of earlier frames is decoded, too, since a frame may use their bit reservoir.
    constexpr long reservoirFrames = 100;
    input_ = input;
    nextAudio_ = 0;
    rate_ = 0;
    atEnd_ = damaged_ = otherData_ = false;
    handle_.reset(mpg123_new(nullptr, nullptr));
    mpg123_handle *const handle = handle_.get();
    return handle &&
           mpg123_param(handle, MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_SKIP_ID3V2, 0) == MPG123_OK &&
           mpg123_param(handle, MPG123_PREFRAMES, reservoirFrames, 0) == MPG123_OK &&
           mpg123_param(handle, MPG123_INDEX_SIZE, -1, 0) == MPG123_OK &&
           mpg123_format_none(handle) == MPG123_OK &&
           mpg123_format2(handle, 0, MPG123_MONO | MPG123_STEREO, MPG123_ENC_FLOAT_32) == MPG123_OK &&
           (input ? mpg123_replace_reader_handle(handle, ReadInput, SeekInput, nullptr) == MPG123_OK &&
                        mpg123_open_handle(handle, input) == MPG123_OK && TakeFormat()
                  : mpg123_open_feed(handle) == MPG123_OK);
}

bool MPEGDecoder::TakeFormat()
{
    int encoding;
    return mpg123_getformat(handle_.get(), &rate_, &channels_, &encoding) == MPG123_OK &&
           mpg123_format_none(handle_.get()) == MPG123_OK &&
           mpg123_format(handle_.get(), rate_, channels_, encoding) == MPG123_OK;
}

bool MPEGDecoder::Feed(std::span<const uint8_t> bytes)
{
    return mpg123_feed(handle_.get(), bytes.data(), bytes.size()) == MPG123_OK;
}

size_t MPEGDecoder::Read(float *samples, size_t count)
{
    size_t filled = 0;
    for (off_t lastError = -1; filled < count;) {
        size_t bytes = 0;
        const int result =
            mpg123_read(handle_.get(), samples + filled, (count - filled) * sizeof(float), &bytes);
        filled += bytes / sizeof(float);
        damaged_ = damaged_ || (otherData_ && bytes > 0);
        if (result == MPG123_OK)
            continue;
        if (result == MPG123_NEW_FORMAT) {
            if (!HasFormat() && !TakeFormat())
                break;
            continue;
        }
        if (result == MPG123_NEED_MORE)
            break;
        // After an error, the library continues with the data that follows, unless its position no longer
        // changes. It would also decode a picture after the last frame, so HasMoreAudio checks for real
        // frames.
        const off_t position = mpg123_tell_stream(handle_.get());
        otherData_ = otherData_ || result != MPG123_DONE;
        atEnd_ = result == MPG123_DONE || position == lastError || !HasMoreAudio();
        if (atEnd_)
            break;
        lastError = position;
    }
    return filled;
}

bool MPEGDecoder::HasMoreAudio()
{
    if (!input_ || !input_->CanSeek())
        return true;
    if (nextAudio_ < input_->Tell())
        nextAudio_ = input_->FindMoreAudio();
    return nextAudio_ >= 0;
}

bool MPEGDecoder::Seek(int64_t frame)
{
    atEnd_ = false;
    return mpg123_seek(handle_.get(), frame, SEEK_SET) == frame;
}

int32_t MPEGDecoder::BitRate() const
{
    mpg123_frameinfo info;
    return mpg123_info(handle_.get(), &info) == MPG123_OK ? info.bitrate * 1000 : 0;
}
