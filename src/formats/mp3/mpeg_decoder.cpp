/*
 * Wraps libmpg123 so that the caller pulls samples with Read. The library fetches its data through
 * ReadInput and SeekInput, or from what Feed has handed over. The first format of the stream
 * becomes the output format. When the sample rate changes later, ReadStream stops at that point,
 * and from then on Read passes the samples through a resampler and the buffer resampled_. Open
 * must come first, because it creates the handle that the other methods use.
 */
#include "formats/mp3/mpeg_decoder.h"

#include <algorithm>
#include <cstdio>
#include <new>

// The library takes 0 bytes for the end of the data, so a failure without any bytes must be
// returned as -1 to be told apart from it.
static mpg123_ssize_t ReadInput(void *input, void *buffer, size_t count)
{
    MPEGInput &from = *static_cast<MPEGInput *>(input);
    const size_t read = from.Read(buffer, count);
    return read == 0 && from.HasFailed() ? -1 : static_cast<mpg123_ssize_t>(read);
}

// Turns the origin into an absolute position: an offset of -128 from the end of 1000 bytes gives
// 872. The result -1 tells the library that the seek did not work.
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
    atEnd_ = damaged_ = otherData_ = changesRate_ = false;
    resampler_.reset();
    resampled_.clear();
    handle_.reset(mpg123_new(nullptr, nullptr));
    mpg123_handle *const handle = handle_.get();
    // The steps stop at the first failure. Formats are cleared before 32-bit float is allowed, at
    // rate 0, which stands for all native rates. With an input, TakeFormat already reads the first
    // header here, so Rate and Channels are valid after Open. With fed data, ReadStream calls it
    // once the library reports a format.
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

// From then on, the library mixes other numbers of channels. It would also resample, but audibly distorts.
bool MPEGDecoder::TakeFormat()
{
    constexpr long allRates = 0;
    int encoding;
    // This call also clears the library's pending notice of a new format, so the next read does
    // not report the same format again.
    if (mpg123_getformat(handle_.get(), &rate_, &channels_, &encoding) != MPG123_OK)
        return false;
    streamRate_ = rate_;
    // Allowing just the first channel count makes the library convert later parts. A stereo stream
    // that turns to mono still yields two channels, and channels_ stays right until the next Open.
    return mpg123_format_none(handle_.get()) == MPG123_OK &&
           mpg123_format2(handle_.get(), allRates, channels_, encoding) == MPG123_OK;
}

// Returns whether the sample rate of the stream has changed.
bool MPEGDecoder::TakeRate()
{
    // Updates streamRate_ but not rate_, which remains the output rate. A new format with the same
    // rate gives false, since the library adapts the channels itself.
    int channels, encoding;
    const long old = streamRate_;
    return mpg123_getformat(handle_.get(), &streamRate_, &channels, &encoding) == MPG123_OK &&
           streamRate_ != old;
}

bool MPEGDecoder::Feed(std::span<const uint8_t> bytes)
{
    return mpg123_feed(handle_.get(), bytes.data(), bytes.size()) == MPG123_OK;
}

size_t MPEGDecoder::Read(float *samples, size_t count)
{
    size_t filled = 0;
    // If the rate changes after 1000 of 4096 requested samples, those 1000 are returned as they
    // are and the other 3096 come from the resampler. It then stays in use, even if the stream
    // returns to its first rate.
    if (!resampler_) {
        filled = ReadStream(samples, count);
        if (!changesRate_)
            return filled;
        StartResampler();
    }
    return filled + ReadResampled(samples + filled, count - filled);
}

// Expects streamRate_ to hold the new rate already. Replacing the resampler discards what the old
// one still holds, so ReadResampled lets it finish first, while Seek wants exactly this loss.
void MPEGDecoder::StartResampler()
{
    streamFormat_ = XWaveFormat(static_cast<uint16_t>(channels_), static_cast<uint32_t>(streamRate_), 32);
    streamFormat_.SetFormatTag(FormatTag::Float);
    (void)resampler_.emplace().Begin(streamFormat_, Rate());   // supports all rates of MPEG audio
}

size_t MPEGDecoder::ReadResampled(float *samples, size_t count)
{
    std::vector<float> input(1 << 15);
    // Besides the end, a short read without a change of rate ends the loop, since fed data have
    // run out and another round would get nothing.
    for (bool hasMore = true; hasMore && resampled_.size() < count && !atEnd_;) {
        const size_t read = ReadStream(input.data(), input.size());
        const XAudioBlock block(input.data(), static_cast<uint32_t>(read * sizeof(float)), streamFormat_,
                                true);
        // The second argument is true for the last block that this resampler gets, either at the
        // end of the stream or before its replacement below.
        if (!resampler_->Process(block, atEnd_ || changesRate_))
            throw std::bad_alloc();
        const XAudioBlock &output = resampler_->OutputBlock();
        const auto *const first = reinterpret_cast<const float *>(output.Data());
        resampled_.insert(resampled_.end(), first, first + output.Used / sizeof(float));
        if (changesRate_)
            StartResampler();
        else
            hasMore = read == input.size();
    }
    // More samples may have been produced than requested. The rest stays in resampled_ for the
    // next call, and IsAtEnd remains false until it is used up.
    const auto end = resampled_.begin() + static_cast<std::ptrdiff_t>(std::min(count, resampled_.size()));
    std::copy(resampled_.begin(), end, samples);
    const auto returned = static_cast<size_t>(end - resampled_.begin());
    resampled_.erase(resampled_.begin(), end);
    return returned;
}

// Reads samples at the rate of the stream, until that changes.
size_t MPEGDecoder::ReadStream(float *samples, size_t count)
{
    size_t filled = 0;
    changesRate_ = false;
    // No stream position is -1, so the first error cannot be mistaken for a repeated one.
    for (off_t lastError = -1; filled < count;) {
        size_t bytes = 0;
        const int result =
            mpg123_read(handle_.get(), samples + filled, (count - filled) * sizeof(float), &bytes);
        filled += bytes / sizeof(float);
        // Audio after other data proves that the data lay within the stream. Other data at the
        // end, such as an unknown tag, do not count as damage.
        damaged_ = damaged_ || (otherData_ && bytes > 0);
        if (result == MPG123_OK)
            continue;
        if (result == MPG123_NEW_FORMAT) {
            // Before the first format, HasFormat is false and TakeFormat sets the output format.
            // Afterwards, only another rate ends the loop, so that samples of two rates do not mix
            // in one buffer.
            changesRate_ = HasFormat() && TakeRate();
            if (changesRate_ || (!HasFormat() && !TakeFormat()))
                break;
            continue;
        }
        // This does not set atEnd_, so the caller can feed more data and read on.
        if (result == MPG123_NEED_MORE)
            break;
        // After an error, the library continues with the data that follows, unless its position no longer
        // changes. It would also decode a picture after the last frame, so HasMoreAudio checks for real
        // frames.
        const off_t position = mpg123_tell_stream(handle_.get());
        otherData_ = otherData_ || result != MPG123_DONE;
        // Two errors at the same position mean that the library is stuck, and without this test
        // the loop would not end.
        atEnd_ = result == MPG123_DONE || position == lastError || !HasMoreAudio();
        if (atEnd_)
            break;
        lastError = position;
    }
    return filled;
}

bool MPEGDecoder::HasMoreAudio()
{
    // Without a seekable input it is impossible to look ahead, so the end is left to the other
    // tests in ReadStream.
    if (!input_ || !input_->CanSeek())
        return true;
    // The search is repeated only when the input has passed the last position found, since several
    // errors may occur before it.
    if (nextAudio_ < input_->Tell())
        nextAudio_ = input_->FindMoreAudio();
    return nextAudio_ >= 0;
}

// Drops samples from the old position and restarts the resampler, so that none of them appear
// after the jump. The notes about damage are kept, since they concern the whole stream.
bool MPEGDecoder::Seek(int64_t frame)
{
    atEnd_ = false;
    resampled_.clear();
    if (resampler_)
        StartResampler();
    return mpg123_seek(handle_.get(), frame, SEEK_SET) == frame;
}

int32_t MPEGDecoder::BitRate() const
{
    // The library gives kbit/s, hence the factor. A failed query gives 0.
    mpg123_frameinfo info;
    return mpg123_info(handle_.get(), &info) == MPG123_OK ? info.bitrate * 1000 : 0;
}
