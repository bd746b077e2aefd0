/*
 * Translates between the bytes of a COMM chunk and a record of the sample format. One constructor
 * parses a chunk, the other describes audio to be written, and ToBytes serialises the result. The
 * compression type decides the rest: it selects the format tag, the byte order and, for some
 * types, the number of bits, and any type but "NONE" makes the chunk one of an AIFC file.
 */
#include "formats/aiff/common_chunk.h"

#include "core/byte_order.h"

#include <algorithm>
#include <cmath>

namespace
{

// The sample rate is an 80-bit float: sign, 15 bits of exponent, and a mantissa with an explicit integer bit.
constexpr int ExponentBias = 16383;

int64_t ReadExtended(const uint8_t *bytes)
{
    const int exponent = ReadBigEndian<uint16_t>(bytes);
    // The mantissa is read as a whole number, hence the further 63. For 44100 the exponent field
    // is 16398 and the mantissa 44100 << 48, so the scale is 2 to the power of -48.
    const double value = std::ldexp(static_cast<double>(ReadBigEndian<uint64_t>(bytes + 2)),
                                    (exponent & 0x7FFF) - ExponentBias - 63);
    // Negative and very large rates become 0, and the cast drops fractions.
    return exponent & 0x8000 || value >= INT32_MAX ? 0 : static_cast<int64_t>(value);
}

void AppendExtended(XMem &bytes, uint32_t value)
{
    // Zero has no logarithm. This exponent makes the field 0, as the format requires for zero.
    const int exponent = value ? std::ilogb(value) : -ExponentBias;
    AppendBigEndian(bytes, exponent + ExponentBias, 2);
    AppendBigEndian(bytes, value ? uint64_t{value} << (63 - exponent) : 0, 8);
}

// The compression types for samples. Most of them also occur in capitals.
struct SampleType {
    std::string_view Id;
    uint16_t Tag;
    uint16_t Bits;   // 0: as in the chunk. For the other types, QuickTime writes 16 bits there.
};
constexpr SampleType SampleTypes[] = {
    {"none", FormatTag::PCM, 0},    {"twos", FormatTag::PCM, 0},    {"sowt", FormatTag::PCM, 0},
    {"raw ", FormatTag::PCM, 0},    {"in24", FormatTag::PCM, 24},   {"in32", FormatTag::PCM, 32},
    {"fl32", FormatTag::Float, 32}, {"fl64", FormatTag::Float, 64}, {"alaw", FormatTag::ALaw, 0},
    {"ulaw", FormatTag::MuLaw, 0},
};

const SampleType *FindSampleType(const std::string &compression)
{
    const auto isNamed = [&](const SampleType &type) {
        // The default "NONE" is found through its capitals, so plain AIFF files count as PCM.
        return compression == type.Id || compression == XStr::FromAnsi(type.Id).Upper().ToAnsi();
    };
    const auto found = std::ranges::find_if(SampleTypes, isNamed);
    return found == std::end(SampleTypes) ? nullptr : found;
}

}   // namespace

// The offsets are fixed: channels at 0, frames at 2, bits at 6 and the rate at 8. Files that are
// not AIFC keep the default compression.
CommonChunk::CommonChunk(const XMem &contents, bool isAIFC)
    : Channels(ReadBigEndian<uint16_t>(&contents[0])), Frames(ReadBigEndian(&contents[2])),
      Bits(ReadBigEndian<uint16_t>(&contents[6])), SamplesPerSec(ReadExtended(&contents[8]))
{
    constexpr size_t type = 18, name = 23;   // offsets; the name is preceded by its length
    if (!isAIFC || contents.size() < type + 4)
        return;
    Compression.assign(contents.begin() + type, contents.begin() + type + 4);
    // c_str() ends the name at the first zero byte, which drops padding.
    if (contents.size() > name)
        CompressionName = std::string(contents.begin() + name, contents.end()).c_str();
    if (IsLittleEndian() || IsUnsigned())
        CompressionName = "no compression";
    // A chunk of type "in24" that states 16 bits gets 24 here.
    if (const SampleType *type = FindSampleType(Compression); type && type->Bits)
        Bits = type->Bits;
}

// With 0 bytes of audio, the chunk has its final size already, and only the number of frames has
// to be corrected later.
CommonChunk::CommonChunk(const XWaveFormat &format, uint64_t audioBytes)
    : Channels(format->nChannels), Frames(static_cast<uint32_t>(audioBytes / format->nBlockAlign)),
      Bits(format.ValidBits()), SamplesPerSec(format->nSamplesPerSec)
{
    if (!format.IsFloat())
        return;
    Compression = Bits == 64 ? "fl64" : "fl32";
    CompressionName = Bits == 64 ? "64 bit floating point" : "32 bit floating point";
}

uint16_t CommonChunk::GetFormatTag() const
{
    const SampleType *const type = FindSampleType(Compression);
    return type ? type->Tag : 0xFFFF;
}

bool CommonChunk::IsLittleEndian() const
{
    return Compression == "sowt" || Compression == "SOWT";
}

bool CommonChunk::IsUnsigned() const
{
    return Compression == "raw ";
}

XMem CommonChunk::ToBytes() const
{
    XMem bytes;
    AppendBigEndian(bytes, Channels, 2);
    AppendBigEndian(bytes, Frames, 4);
    AppendBigEndian(bytes, Bits, 2);
    AppendExtended(bytes, static_cast<uint32_t>(SamplesPerSec));
    if (IsAIFC()) {
        // With its 21 characters, either name for floats makes the chunk 18 + 4 + 1 + 21 = 44
        // bytes long.
        bytes.insert(bytes.end(), Compression.begin(), Compression.end());
        // Our names have odd lengths, so that the chunk gets an even size without padding.
        bytes.push_back(static_cast<uint8_t>(CompressionName.size()));
        bytes.insert(bytes.end(), CompressionName.begin(), CompressionName.end());
    }
    return bytes;
}
