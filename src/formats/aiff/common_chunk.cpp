#include "formats/aiff/common_chunk.h"

#include "core/byte_order.h"

#include <algorithm>
#include <cmath>

namespace
{

// An 80-bit float: the sign, 15 bits of exponent, and a mantissa that has its integer bit.
constexpr int ExponentBias = 16383;

int64_t ReadExtended(const uint8_t *bytes)
{
    const int exponent = ReadBigEndian<uint16_t>(bytes);
    const double value = std::ldexp(static_cast<double>(ReadBigEndian<uint64_t>(bytes + 2)),
                                    (exponent & 0x7FFF) - ExponentBias - 63);
    return exponent & 0x8000 || value >= INT32_MAX ? 0 : static_cast<int64_t>(value);
}

void AppendExtended(XMem &bytes, uint32_t value)
{
    const int exponent = value ? std::ilogb(value) : -ExponentBias;
    AppendBigEndian(bytes, exponent + ExponentBias, 2);
    AppendBigEndian(bytes, value ? uint64_t{value} << (63 - exponent) : 0, 8);
}

bool IsOneOf(const std::string &type, std::initializer_list<std::string_view> types)
{
    return std::ranges::find(types, type) != types.end();
}

}   // namespace

CommonChunk::CommonChunk(const XMem &contents, bool isAIFC)
    : Channels(ReadBigEndian<uint16_t>(&contents[0])), Frames(ReadBigEndian(&contents[2])),
      Bits(ReadBigEndian<uint16_t>(&contents[6])), SamplesPerSec(ReadExtended(&contents[8]))
{
    constexpr size_t type = 18, name = 23;   // behind its length
    if (!isAIFC || contents.size() < type + 4)
        return;
    Compression.assign(contents.begin() + type, contents.begin() + type + 4);
    if (contents.size() > name)
        CompressionName = std::string(contents.begin() + name, contents.end()).c_str();
    if (IsLittleEndian() || IsUnsigned())
        CompressionName = "no compression";
}

CommonChunk::CommonChunk(const XWaveFormat &format, uint64_t audioBytes)
    : Channels(format->nChannels), Frames(static_cast<uint32_t>(audioBytes / format->nBlockAlign)),
      Bits(format->wBitsPerSample), SamplesPerSec(format->nSamplesPerSec)
{
    if (!format.IsFloat())
        return;
    Compression = Bits == 64 ? "fl64" : "fl32";
    CompressionName = Bits == 64 ? "64 bit floating point" : "32 bit floating point";
}

uint16_t CommonChunk::GetFormatTag() const
{
    if (IsOneOf(Compression, {"NONE", "none"}) || IsLittleEndian() || IsUnsigned())
        return FormatTag::PCM;
    if (IsOneOf(Compression, {"fl32", "FL32", "fl64", "FL64"}))
        return FormatTag::Float;
    if (IsOneOf(Compression, {"alaw", "ALAW"}))
        return FormatTag::ALaw;
    return IsOneOf(Compression, {"ulaw", "ULAW"}) ? FormatTag::MuLaw : 0xFFFF;
}

bool CommonChunk::IsLittleEndian() const
{
    return IsOneOf(Compression, {"sowt", "SOWT"});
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
        bytes.insert(bytes.end(), Compression.begin(), Compression.end());
        bytes.push_back(static_cast<uint8_t>(CompressionName.size()));   // an odd length keeps the sum even
        bytes.insert(bytes.end(), CompressionName.begin(), CompressionName.end());
    }
    return bytes;
}
