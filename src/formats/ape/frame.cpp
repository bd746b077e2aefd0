/*
 * Converts one frame between raw samples and its stored form: a big-endian word with the checksum,
 * an optional word of flags, then range-coded residuals. Encoding takes the samples through
 * Unpack, the predictors, the adaptive filters and the residual coders; decoding undoes these
 * stages in reverse order and ends in Pack. Long frames are handled in parts of up to PartBlocks
 * blocks. The AudioCoder carries its state from part to part, so each frame needs a new coder and
 * its parts must be processed in order.
 */
#include "formats/ape/frame.h"

#include "core/byte_order.h"
#include "formats/ape/adaptive_filter.h"
#include "formats/ape/predictor.h"
#include "formats/ape/residual_coder.h"

#include <zlib.h>

#include <algorithm>

namespace
{

constexpr uint32_t HasFlags = 1u << 31;   // bit of the checksum: flags follow it
// Silence in stereo sets both low bits, so the decoder compares with the whole mask instead of
// testing for any bit.
constexpr uint32_t SilentMono = 1, SilentStereo = 3, EqualChannels = 4;

constexpr size_t PartBlocks = AdaptiveFilter::MaxValues;
using Part = int32_t[PartBlocks];

// 8-bit samples are unsigned, with silence at 128. 24-bit ones are placed in the upper three bytes
// and shifted back to extend the sign: FF FF FF becomes 0xFFFFFF00, then -1.
template <int Bits>
int32_t ReadSample(const uint8_t *at)
{
    if constexpr (Bits == 8)
        return at[0] - 128;
    else if constexpr (Bits == 16)
        return static_cast<int16_t>(at[0] | at[1] << 8);
    else
        return (at[0] << 8 | at[1] << 16 | at[2] << 24) >> 8;
}

template <int Bits>
void WriteSample(uint8_t *at, int32_t value)
{
    at[0] = static_cast<uint8_t>(Bits == 8 ? value + 128 : value);
    if constexpr (Bits > 8)
        at[1] = static_cast<uint8_t>(value >> 8);
    if constexpr (Bits > 16)
        at[2] = static_cast<uint8_t>(value >> 16);
}

// Calls the function with the bits per sample as a template argument.
template <class Function>
void WithBits(int bits, Function function)
{
    if (bits == 8)
        function.template operator()<8>();
    else if (bits == 16)
        function.template operator()<16>();
    else
        function.template operator()<24>();
}

// For mono, left and right are the same channel.
void Unpack(const ApeFormat &format, const uint8_t *samples, size_t count, Part &left, Part &right)
{
    WithBits(format.BitsPerSample, [&]<int Bits>() {
        // The right sample is the last one in the block. With 16-bit stereo, a block has 4 bytes
        // and toRight is 2; with mono, toRight is 0 and both reads get the same sample.
        const size_t block = format.BlockBytes(), toRight = block - Bits / 8;
        for (size_t i = 0; i < count; ++i) {
            left[i] = ReadSample<Bits>(samples + i * block);
            right[i] = ReadSample<Bits>(samples + i * block + toRight);
        }
    });
}

// For mono, both writes go to the same bytes, so left and right must be equal, as Decode makes
// them.
void Pack(const ApeFormat &format, const Part &left, const Part &right, size_t count, uint8_t *samples)
{
    WithBits(format.BitsPerSample, [&]<int Bits>() {
        const size_t block = format.BlockBytes(), toRight = block - Bits / 8;
        for (size_t i = 0; i < count; ++i) {
            WriteSample<Bits>(samples + i * block, left[i]);
            WriteSample<Bits>(samples + i * block + toRight, right[i]);
        }
    });
}

// Encodes or decodes the audio of one frame. Stereo is stored as mid and side.
class AudioCoder
{
public:
    // "channels" counts the coded channels: it is 1 for a stereo frame whose channels are equal.
    AudioCoder(int level, size_t channels) : filters_(MakeAdaptiveFilters(level)), channels_(channels) {}

    void Encode(const Part &left, const Part &right, size_t count, RangeEncoder &encoder)
    {
        for (size_t i = 0; i < count; ++i) {
            if (channels_ == 1) {
                first_[i] = predictors_[0].Next<Direction::Encode>(left[i], 0);
                continue;
            }
            // The division rounds toward zero here and in Decode, so nothing is lost. Left 10 and
            // right 7 give difference -3 and middle 10 - 1 = 9; Decode gets 9 + 1 = 10 and 10 - 3
            // = 7.
            const int32_t difference = right[i] - left[i], middle = left[i] + difference / 2;
            // A decoder restores the difference before the middle, so this prediction can use only
            // the middle of the previous block, while the next one can use the current difference.
            first_[i] = predictors_[0].Next<Direction::Encode>(difference, lastMiddle_);
            second_[i] = predictors_[1].Next<Direction::Encode>(middle, difference);
            lastMiddle_ = middle;
        }
        for (const auto &filter : filters_)
            filter->Encode({values_, channels_}, count);

        // Put doesn't enlarge the output, so there must be room for the worst case before the loop
        // starts.
        encoder.Reserve(count * channels_ * ResidualCoder::MaxPuts);
        RangeEncoder local = encoder;   // the compiler can keep a local copy in registers, which is faster
        for (size_t i = 0; i < count; ++i)
            for (size_t c = 0; c < channels_; ++c)
                residuals_[c].Encode(values_[c][i], local);
        encoder = local;
    }

    void Decode(RangeDecoder &decoder, size_t count, Part &left, Part &right)
    {
        RangeDecoder local = decoder;   // the compiler can keep a local copy in registers, which is faster
        for (size_t i = 0; i < count; ++i)
            for (size_t c = 0; c < channels_; ++c)
                values_[c][i] = residuals_[c].Decode(local);
        decoder = local;
        // The filter that Encode applied last must be undone first.
        for (auto filter = filters_.rbegin(); filter != filters_.rend(); ++filter)
            (*filter)->Decode({values_, channels_}, count);

        // Each restored sample feeds the prediction of the next one, so this must follow the order
        // of Encode exactly.
        for (size_t i = 0; i < count; ++i) {
            if (channels_ == 1) {
                left[i] = right[i] = predictors_[0].Next<Direction::Decode>(first_[i], 0);
                continue;
            }
            const int32_t difference = predictors_[0].Next<Direction::Decode>(first_[i], lastMiddle_);
            lastMiddle_ = predictors_[1].Next<Direction::Decode>(second_[i], difference);
            left[i] = lastMiddle_ - difference / 2;
            right[i] = left[i] + difference;
        }
    }

    bool HasOverflowed() const
    {
        return std::ranges::any_of(filters_, [](const auto &filter) { return filter->HasOverflowed; });
    }

private:
    Predictor predictors_[2];
    std::vector<std::unique_ptr<AdaptiveFilter>> filters_;
    ResidualCoder residuals_[2];
    size_t channels_;
    int32_t lastMiddle_ = 0;
    Part first_, second_;
    // These point into the object itself, so it must stay where it was constructed.
    int32_t *const values_[2] = {first_, second_};
};

// Finds what needn't be coded twice or at all. Silent stereo also counts as having equal channels,
// which gives 7. Without any bytes, the frame counts as silent.
uint32_t FlagsOf(const ApeFormat &format, const uint8_t *samples, size_t bytes)
{
    const uint8_t silence = format.BitsPerSample == 8 ? 128 : 0;
    if (std::all_of(samples, samples + bytes, [=](uint8_t byte) { return byte == silence; }))
        return format.Channels == 1 ? SilentMono : SilentStereo | EqualChannels;
    if (format.Channels == 1)
        return 0;
    // The size of one channel's sample; each step compares the two halves of a block.
    const size_t width = format.BlockBytes() / 2;
    for (const uint8_t *at = samples; at < samples + bytes; at += 2 * width)
        if (!std::equal(at, at + width, at + width))
            return 0;
    return EqualChannels;
}

uint32_t ChecksumOf(const uint8_t *samples, size_t bytes)
{
    // The shift leaves 31 bits, which keeps the top bit of the stored word free for HasFlags.
    return static_cast<uint32_t>(crc32_z(0, samples, bytes)) >> 1;
}

}   // namespace

uint32_t ApeFormat::BlocksPerFrame() const
{
    // Gives 1179648 blocks at level 5000, 294912 at level 4000 and 73728 below.
    return 73728 * (Level == 5000 ? 16 : Level == 4000 ? 4 : 1);
}

const wchar_t *ApeFormat::LevelName() const
{
    static constexpr const wchar_t *names[] = {L"Fast", L"Normal", L"High", L"Extra High", L"Insane"};
    // Level 1000 gives index 0 and 5000 gives index 4; a level outside this range would miss the
    // array.
    return names[Level / 1000 - 1];
}

bool EncodeApeFrame(const ApeFormat &format, const uint8_t *samples, size_t blocks, XMem &out)
{
    const size_t bytes = blocks * format.BlockBytes();
    const uint32_t flags = FlagsOf(format, samples, bytes);
    AppendBigEndian(out, ChecksumOf(samples, bytes) | (flags ? HasFlags : 0));
    if (flags)
        AppendBigEndian(out, flags);

    // The encoder continues at the current end of "out", so the words above must be appended
    // first.
    RangeEncoder encoder(out);
    AudioCoder coder(format.Level, flags & EqualChannels ? 1 : format.Channels);
    Part left, right;
    // A silent frame skips the loop, but still gets the few bytes that the encoder writes on
    // construction and in Finish.
    for (size_t done = 0, count; done < blocks && !(flags & SilentStereo); done += count) {
        count = std::min(blocks - done, PartBlocks);
        Unpack(format, samples + done * format.BlockBytes(), count, left, right);
        coder.Encode(left, right, count, encoder);
    }
    encoder.Finish();
    return !coder.HasOverflowed();
}

bool DecodeApeFrame(const ApeFormat &format, const uint8_t *frame, size_t size, uint8_t *samples,
                    size_t blocks)
{
    // Ensures that both words can be read, even if the second one turns out to be audio.
    if (size < 8)
        return false;
    const uint32_t checksum = ReadBigEndian(frame);
    const uint32_t flags = checksum & HasFlags ? ReadBigEndian(frame + 4) : 0;
    const size_t start = checksum & HasFlags ? 8 : 4, bytes = blocks * format.BlockBytes();

    const uint32_t silent = format.Channels == 1 ? SilentMono : SilentStereo;
    if ((flags & silent) == silent) {
        std::fill_n(samples, bytes, format.BitsPerSample == 8 ? 128 : 0);
        return ChecksumOf(samples, bytes) == (checksum & ~HasFlags);
    }
    RangeDecoder decoder(frame + start, size - start);
    AudioCoder coder(format.Level, flags & EqualChannels ? 1 : format.Channels);
    Part left, right;
    for (size_t done = 0, count; done < blocks && !decoder.HasOverrun(); done += count) {
        count = std::min(blocks - done, PartBlocks);
        coder.Decode(decoder, count, left, right);
        Pack(format, left, right, count, samples + done * format.BlockBytes());
    }
    // The samples have been written even if this is false, and after an overrun the rest of the
    // buffer is untouched.
    return !decoder.HasOverrun() && ChecksumOf(samples, bytes) == (checksum & ~HasFlags);
}
