/*
 * Holds a wave format as a fixed extensible record plus the extra bytes that don't fit into it,
 * and converts it from and to the byte form. Set, SetPCM, MakePlain and MakeExtensible go through
 * SetSized, which limits cbSize to the bytes present and repairs the alignment fields. The other
 * setters change record_ directly. Most decisions use GetFormatTag, which looks through an
 * extensible header to the real tag. The free functions at the end compare formats and derive
 * their speakers.
 */
#include "audio/wave_format.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>

namespace
{

// The size of a header without extra bytes, including cbSize itself: 18 bytes, which leaves 22 for
// the extensible fields.
constexpr size_t PlainSize = offsetof(WAVEFORMATEXTENSIBLE, cbSize) + sizeof(uint16_t);
constexpr uint16_t ExtensibleExtra = sizeof(WAVEFORMATEXTENSIBLE) - PlainSize;
constexpr uint32_t NoSpeakerPositions = 0x80000000, KnownSpeakers = 0x3FFFF;

constexpr GUID SubFormatOf(uint16_t tag)
{
    // The tag is the first field of the GUID and the rest is constant, so GetFormatTag can find it
    // by comparison.
    return {tag, 0x0000, 0x0010, {0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71}};
}

bool IsPCMOrFloat(uint16_t tag)
{
    return tag == FormatTag::PCM || tag == FormatTag::Float;
}

}   // namespace

void XWaveFormat::CopyToExtensible(WAVEFORMATEXTENSIBLE &destination) const
{
    destination = {};
    const bool extensible = IsExtensible();
    // Without an extensible header, the fields after cbSize may contain a codec's extra data,
    // which must not appear as a mask or sub-format. They stay 0 here.
    std::memcpy(&destination, &record_, extensible ? sizeof record_ : offsetof(WAVEFORMATEXTENSIBLE, cbSize));
    destination.cbSize = extensible ? ExtensibleExtra : 0;
}

XMem XWaveFormat::ToBytes() const
{
    WAVEFORMATEXTENSIBLE record = record_;
    if (IsExtensible() && record.dwChannelMask == NoSpeakerPositions)
        record.dwChannelMask = 0;   // means the same to other programs
    const auto *bytes = reinterpret_cast<const uint8_t *>(&record);
    // The record holds the first 22 extra bytes and rest_ the others. With a cbSize of 32, this
    // takes 40 bytes from the record and the next line adds 10.
    XMem result(bytes, bytes + PlainSize + std::min(record_.cbSize, ExtensibleExtra));
    result.insert(result.end(), rest_.begin(), rest_.end());
    return result;
}

void XWaveFormat::SetPCM(uint16_t channels, uint32_t samplesPerSec, uint16_t bits)
{
    // The two zero rates are filled in by SetSized. Stereo with 16 bits at 44100 Hz gets a block
    // of 4 bytes and 176400 bytes per second.
    Set({.wFormatTag = FormatTag::PCM,
         .nChannels = channels,
         .nSamplesPerSec = samplesPerSec,
         .nAvgBytesPerSec = 0,
         .nBlockAlign = 0,
         .wBitsPerSample = bits,
         .cbSize = 0,
         .wValidBitsPerSample = 0,
         .dwChannelMask = 0,
         .SubFormat = {}});
}

void XWaveFormat::Set(const WAVEFORMATEXTENSIBLE &record)
{
    SetSized(&record, sizeof record);
}

void XWaveFormat::SetSized(const void *bytes, size_t size)
{
    constexpr size_t withoutBits = offsetof(WAVEFORMATEXTENSIBLE, wBitsPerSample);
    // Everything is collected in local variables first, so the bytes may point into this object's
    // own record.
    WAVEFORMATEXTENSIBLE record = {};
    XMem rest;
    if (size >= PlainSize) {
        std::memcpy(&record, bytes, PlainSize);
        // A header may announce more extra bytes than were passed. Only those present count, so
        // that the copies below stay inside the input.
        record.cbSize = static_cast<uint16_t>(std::min<size_t>(record.cbSize, size - PlainSize));
        const size_t used = PlainSize + record.cbSize;
        std::memcpy(&record, bytes, std::min(used, sizeof record));
        // The second copy has overwritten the limited cbSize with the original one, so it is set
        // again.
        record.cbSize = static_cast<uint16_t>(used - PlainSize);
        if (used > sizeof record) {
            const auto *from = static_cast<const uint8_t *>(bytes);
            rest.assign(from + sizeof record, from + used);
        }
    } else if (size >= withoutBits) {
        std::memcpy(&record, bytes, withoutBits);
        // The shortest header has no bit count, so it is derived from the block: 4 bytes for 2
        // channels give 16 bits. Without channels, 16 is assumed, which also avoids a division by
        // 0.
        if (size == withoutBits)
            record.wBitsPerSample =
                static_cast<uint16_t>(record.nChannels ? record.nBlockAlign * 8 / record.nChannels : 16);
        else if (size == withoutBits + sizeof record.wBitsPerSample)
            std::memcpy(&record, bytes, size);
    } else {
        *this = {};
        return;
    }
    record_ = record;
    rest_ = std::move(rest);
    // Only for PCM and float do these fields follow from the others. Other formats keep the values
    // they came with.
    if (IsPCMOrFloat(GetFormatTag()))
        RecalcAlignment();
    // Both fields serve as divisors, so they are at least 1 after this.
    record_.nAvgBytesPerSec = std::max(record_.nAvgBytesPerSec, 1u);
    record_.nBlockAlign = std::max<uint16_t>(record_.nBlockAlign, 1);
}

bool XWaveFormat::IsExtensible() const
{
    // The tag alone is not enough: with a smaller cbSize, the mask and sub-format are not present.
    return record_.wFormatTag == FormatTag::Extensible && record_.cbSize >= ExtensibleExtra;
}

uint16_t XWaveFormat::GetFormatTag() const
{
    if (IsExtensible()) {
        for (uint16_t tag : {FormatTag::PCM, FormatTag::Float, FormatTag::ALaw, FormatTag::MuLaw,
                             FormatTag::ADPCM, FormatTag::MPEG}) {
            if (record_.SubFormat == SubFormatOf(tag))
                return tag;
        }
    }
    // An extensible format with a sub-format not listed above returns the extensible tag itself.
    return record_.wFormatTag;
}

void XWaveFormat::SetFormatTag(uint16_t tag)
{
    // An extensible format keeps its header and changes only the sub-format. Tags not listed below
    // leave it unchanged.
    if (!IsExtensible())
        record_.wFormatTag = tag;
    else if (IsPCMOrFloat(tag) || tag == FormatTag::ADPCM || tag == FormatTag::ALaw ||
             tag == FormatTag::MuLaw) {
        record_.SubFormat = SubFormatOf(tag);
        if (tag == FormatTag::Float)
            record_.wValidBitsPerSample = record_.wBitsPerSample;
    }
}

void XWaveFormat::SetChannels(uint16_t channels, bool recalcAlignment)
{
    // The old mask names speakers for a different number of channels.
    if (IsExtensible() && channels != record_.nChannels)
        record_.dwChannelMask = 0;
    record_.nChannels = channels;
    if (recalcAlignment)
        RecalcAlignment();
}

void XWaveFormat::SetSamplesPerSec(uint32_t samplesPerSec, bool recalcAlignment)
{
    record_.nSamplesPerSec = samplesPerSec;
    if (recalcAlignment)
        RecalcAlignment();
}

void XWaveFormat::SetBitsPerSample(uint16_t bits, bool recalcAlignment)
{
    // The valid bits follow only a real change of width, so that setting 32 again keeps 24 valid
    // bits in 32.
    if (IsExtensible() && IsPCMOrFloat(GetFormatTag()) && bits != record_.wBitsPerSample)
        record_.wValidBitsPerSample = bits;
    record_.wBitsPerSample = bits;
    if (recalcAlignment)
        RecalcAlignment();
}

void XWaveFormat::SetValidBits(uint16_t bits, uint16_t storedBits)
{
    // Without a stored size, the bits are rounded up to whole bytes: 20 become 24. This comes
    // first, since SetBitsPerSample may overwrite the valid bits that are set at the end.
    SetBitsPerSample(storedBits ? storedBits : static_cast<uint16_t>((bits + 7) / 8 * 8));
    if (bits != record_.wBitsPerSample)
        MakeExtensible();
    if (IsExtensible())
        record_.wValidBitsPerSample = bits;
}

uint16_t XWaveFormat::ValidBits() const
{
    // A value of 0 or one above the stored size is ignored, and float samples count as fully
    // valid.
    const bool areFewer = IsExtensible() && GetFormatTag() == FormatTag::PCM &&
                          record_.wValidBitsPerSample > 0 &&
                          record_.wValidBitsPerSample < record_.wBitsPerSample;
    return areFewer ? record_.wValidBitsPerSample : record_.wBitsPerSample;
}

XWaveFormat XWaveFormat::WithoutEmptyBytes() const
{
    XWaveFormat format = *this;
    // 20 valid bits stored in 32 become 20 in 24. Only the format changes, not any samples.
    if (const uint16_t bits = ValidBits(); bits < record_.wBitsPerSample)
        format.SetValidBits(bits);
    return format;
}

void XWaveFormat::RecalcAlignment()
{
    // Multiplies before dividing, in 32 bits because the product can exceed an int. The result has
    // to fit into 16 bits, which IsSupportedSampleFormat checks.
    record_.nBlockAlign = static_cast<uint16_t>(uint32_t{record_.wBitsPerSample} * record_.nChannels / 8);
    record_.nAvgBytesPerSec = record_.nBlockAlign * record_.nSamplesPerSec;
}

void XWaveFormat::ClearExtraBytes()
{
    // The extensible fields are part of the format, so they remain; only data after them is
    // dropped.
    record_.cbSize = IsExtensible() ? ExtensibleExtra : 0;
    rest_.clear();
}

bool XWaveFormat::MakePlain()
{
    const uint16_t tag = GetFormatTag();
    // A sub-format without a known tag can't be expressed in a plain header.
    if (!IsExtensible() || tag == FormatTag::Extensible)
        return false;
    XMem plain = ToBytes();
    // Removes the mask, valid bits and sub-format, so that further extra data directly follows
    // cbSize.
    plain.erase(plain.begin() + PlainSize, plain.begin() + sizeof record_);
    std::memcpy(plain.data(), &tag, sizeof tag);
    SetSized(plain.data(), plain.size());   // limits cbSize to the remaining bytes
    return true;
}

bool XWaveFormat::MakeExtensible()
{
    if (IsExtensible())
        return true;
    if (!IsPCMOrFloat(record_.wFormatTag))
        return false;
    WAVEFORMATEXTENSIBLE record = record_;
    record.wFormatTag = FormatTag::Extensible;
    record.cbSize = ExtensibleExtra;
    record.wValidBitsPerSample = record_.wBitsPerSample;
    // Marks the speakers as not stated, until SetChannelMask gives real ones. ToBytes writes this
    // value as 0.
    record.dwChannelMask = NoSpeakerPositions;
    record.SubFormat = SubFormatOf(record_.wFormatTag);
    Set(record);
    return true;
}

int64_t XWaveFormat::BytesToMS(int64_t bytes) const
{
    return bytes * 1000 / std::max(record_.nAvgBytesPerSec, 1u);
}

int64_t XWaveFormat::MSToBytes(int64_t milliseconds) const
{
    // Rounds down to whole blocks. For 24-bit stereo at 44100 Hz, 5 ms are 1323 bytes, which
    // become 1320.
    return AlignBytes(record_.nAvgBytesPerSec * milliseconds / 1000);
}

int64_t XWaveFormat::AlignBytes(int64_t bytes) const
{
    return bytes - bytes % std::max<uint16_t>(record_.nBlockAlign, 1);
}

bool XWaveFormat::IsSupportedSampleFormat() const
{
    const bool hasFrameSize =
        BytesPerSample() * record_.nChannels <= UINT16_MAX;   // limited by the size of nBlockAlign
    // Formats other than PCM and float are accepted without a check of their sample size.
    return !IsPCMOrFloat(GetFormatTag()) ||
           (hasFrameSize && IsSupportedSampleBits(record_.wBitsPerSample, IsFloat()));
}

XStr XWaveFormat::ToText() const
{
    XStr text =
        XStr::Printf(L"Format Tag: %u  Channels: %u  Bits per Sample: %u  Samples Per Second: %u"
                     L"  Bytes Per Second: %u  Block Align: %u  CB Size: %u",
                     record_.wFormatTag, record_.nChannels, record_.wBitsPerSample, record_.nSamplesPerSec,
                     record_.nAvgBytesPerSec, record_.nBlockAlign, record_.cbSize);
    if (IsExtensible())
        text += XStr::Printf(L"  Extensible Sub-Format: %u", GetFormatTag());
    return text;
}

const wchar_t *XWaveFormat::GetAudioQualityName() const
{
    const uint16_t tag = GetFormatTag();
    const uint32_t bits = record_.wBitsPerSample;
    const uint32_t rate = record_.nSamplesPerSec;
    if (IsPCMOrFloat(tag)) {
        if (bits == 16 && rate == 48000)
            return L"DAT (Lossless)";
        if (bits == 16 && rate == 44100)
            return L"CD (Lossless)";
        // 16-bit audio at other rates gets the last name, and so does 24-bit audio at 44100 Hz.
        return bits >= 24 && rate >= 48000 ? L"DVD (Lossless)" : L"Perfect (Lossless)";
    }

    struct Limits {
        uint64_t High, Medium;   // bits per second for each channel
    };
    // The limit of UINT64_MAX is out of reach, so formats other than MP3 and MPEG are at most
    // medium.
    const Limits limits = tag == FormatTag::MP3    ? Limits{95500, 63500}
                          : tag == FormatTag::MPEG ? Limits{127500, 79500}
                                                   : Limits{UINT64_MAX, 127500};
    // Stereo MP3 with 24000 bytes per second has 96000 bits per channel, which is high. The 64-bit
    // factor prevents an overflow.
    const uint64_t perChannel = record_.nAvgBytesPerSec * 8ull / std::max<uint16_t>(record_.nChannels, 1);
    if (perChannel >= limits.High)
        return L"High (Lossy)";
    return perChannel >= limits.Medium ? L"Medium (Lossy)" : L"Low (Lossy)";
}

bool IsSupportedSampleBits(uint32_t bits, bool isFloat)
{
    if (isFloat)
        return bits == 32 || bits == 64;
    return bits == 8 || bits == 16 || bits == 24 || bits == 32;
}

bool SameWaveFormat(const XWaveFormat &a, const XWaveFormat &b)
{
    // The tags are compared without regard to the header type, so plain and extensible PCM can be
    // equal. Masks, valid bits and extra bytes don't count.
    return a.GetFormatTag() == b.GetFormatTag() && a->nChannels == b->nChannels &&
           a->wBitsPerSample == b->wBitsPerSample && a->nSamplesPerSec == b->nSamplesPerSec;
}

uint32_t DefaultChannelMask(uint16_t channels)
{
    // Indexed by the number of channels; each mask has as many bits as its index. Above 8 channels
    // the result is 0.
    constexpr uint32_t masks[] = {0, 0x4, 0x3, 0x7, 0x33, 0x37, 0x3F, 0x13F, 0x63F};
    return channels < std::size(masks) ? masks[channels] : 0;
}

uint32_t SpeakersOf(const XWaveFormat &format)
{
    const uint32_t mask = format.IsExtensible() ? format->dwChannelMask & KnownSpeakers : 0;
    // A stated mask counts only if it has one known speaker for each channel. NoSpeakerPositions
    // has no known bits, so it leads to the default.
    return std::popcount(mask) == format->nChannels ? mask : DefaultChannelMask(format->nChannels);
}

bool HaveSameSpeakers(const XWaveFormat &a, const XWaveFormat &b)
{
    const auto speakersOf = [](const XWaveFormat &format) {
        constexpr uint32_t rear = 0x30, sides = 0x600;
        const uint32_t speakers = SpeakersOf(format);
        // Side speakers without rear ones are treated as rear: 0x60F equals 0x3F.
        return (speakers & sides) == sides && (speakers & rear) == 0 ? speakers - sides + rear : speakers;
    };
    return a->nChannels == 1 || speakersOf(a) == speakersOf(b);
}

bool HasRearBeforeSides(const XWaveFormat &format)
{
    constexpr uint32_t sides = 0x600;
    // Channels are stored in the order of their mask bits, so the rear centre 0x100 precedes the
    // sides 0x200 and 0x400. The default mask 0x13F has no sides and gives false.
    return format->nChannels == 7 && format.IsExtensible() && (format->dwChannelMask & sides) == sides;
}
