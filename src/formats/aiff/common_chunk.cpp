#include "formats/aiff/common_chunk.h"

#include <algorithm>
#include <cmath>

namespace
{

uint64_t ReadNumber(const XMem &bytes, size_t offset, size_t size)
{
    uint64_t number = 0;
    for (size_t i = 0; i < size; ++i)
        number = number << 8 | bytes[offset + i];
    return number;
}

void AppendNumber(XMem &bytes, uint64_t number, size_t size)
{
    while (size-- > 0)
        bytes.push_back(static_cast<uint8_t>(number >> 8 * size));
}

// An 80-bit float: the sign, 15 bits of exponent, and a mantissa that has its integer bit.
constexpr int ExponentBias = 16383;

int64_t ReadExtended(const XMem &bytes, size_t offset)
{
    const auto exponent = static_cast<int>(ReadNumber(bytes, offset, 2));
    const double value = std::ldexp(static_cast<double>(ReadNumber(bytes, offset + 2, 8)),
                                    (exponent & 0x7FFF) - ExponentBias - 63);
    return exponent & 0x8000 || value >= INT32_MAX ? 0 : static_cast<int64_t>(value);
}

void AppendExtended(XMem &bytes, uint32_t value)
{
    const int exponent = value ? std::ilogb(value) : -ExponentBias;
    AppendNumber(bytes, exponent + ExponentBias, 2);
    AppendNumber(bytes, value ? uint64_t{value} << (63 - exponent) : 0, 8);
}

bool IsOneOf(const std::string &type, std::initializer_list<std::string_view> types)
{
    return std::ranges::find(types, type) != types.end();
}

}   // namespace

CommonChunk::CommonChunk(const XMem &contents, bool isAIFC)
    : Channels(static_cast<uint16_t>(ReadNumber(contents, 0, 2))),
      Frames(static_cast<uint32_t>(ReadNumber(contents, 2, 4))),
      Bits(static_cast<uint16_t>(ReadNumber(contents, 6, 2))), SamplesPerSec(ReadExtended(contents, 8))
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

CommonChunk::CommonChunk(const XWaveFormat &format, uint64_t soundBytes)
    : Channels(format->nChannels), Frames(static_cast<uint32_t>(soundBytes / format->nBlockAlign)),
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
    AppendNumber(bytes, Channels, 2);
    AppendNumber(bytes, Frames, 4);
    AppendNumber(bytes, Bits, 2);
    AppendExtended(bytes, static_cast<uint32_t>(SamplesPerSec));
    if (IsAIFC()) {
        bytes.insert(bytes.end(), Compression.begin(), Compression.end());
        bytes.push_back(static_cast<uint8_t>(CompressionName.size()));   // an odd length keeps the sum even
        bytes.insert(bytes.end(), CompressionName.begin(), CompressionName.end());
    }
    return bytes;
}
