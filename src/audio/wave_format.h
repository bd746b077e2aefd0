#pragma once

#include "core/memory.h"
#include "core/text/text.h"

// What wFormatTag and sub-formats can say.
namespace FormatTag
{
constexpr uint16_t PCM = 1;
constexpr uint16_t ADPCM = 2;
constexpr uint16_t Float = 3;
constexpr uint16_t ALaw = 6;
constexpr uint16_t MuLaw = 7;
constexpr uint16_t MPEG = 80;
constexpr uint16_t MP3 = 85;
constexpr uint16_t Extensible = 0xFFFE;   // the sub-format says it
}   // namespace FormatTag

struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];

    bool operator==(const GUID &) const = default;
};

// The record that describes audio in WAV files and between modules. A plain one ends with cbSize.
struct WAVEFORMATEXTENSIBLE {
    uint16_t wFormatTag;
    uint16_t nChannels;
    uint32_t nSamplesPerSec;
    uint32_t nAvgBytesPerSec;
    uint16_t nBlockAlign;   // bytes in a frame: one sample of every channel
    uint16_t wBitsPerSample;
    uint16_t cbSize;   // how many bytes follow this field
    uint16_t wValidBitsPerSample;
    uint32_t dwChannelMask;
    GUID SubFormat;

    bool operator==(const WAVEFORMATEXTENSIBLE &) const = default;
};
static_assert(sizeof(WAVEFORMATEXTENSIBLE) == 40);

// What a decoder tells about a file's audio.
struct STQxAudioInfo {
    WAVEFORMATEXTENSIBLE WFXEx = {};
    int32_t bps = 0;   // bits per second
    int64_t Lengthmsec = 0;
    int64_t FileSize = 0;

    bool operator==(const STQxAudioInfo &) const = default;
};

// A format record with whatever extra bytes it has. The fields are read as format->nChannels. Samples are
// those of a single channel: n frames are n * nChannels samples.
class XWaveFormat
{
public:
    XWaveFormat() = default;
    XWaveFormat(uint16_t channels, uint32_t samplesPerSec, uint16_t bits)
    {
        SetPCM(channels, samplesPerSec, bits);
    }
    XWaveFormat(const WAVEFORMATEXTENSIBLE &record) { Set(record); }
    XWaveFormat(const STQxAudioInfo &info) { Set(info.WFXEx); }

    const WAVEFORMATEXTENSIBLE *operator->() const { return &record_; }
    void CopyToExtensible(WAVEFORMATEXTENSIBLE &destination) const;
    XMem ToBytes() const;   // the record as files store it: 18 bytes and the extra ones

    void SetPCM(uint16_t channels, uint32_t samplesPerSec, uint16_t bits);
    // PCM and float records get their block align and byte rate computed: files tell them wrong.
    void Set(const WAVEFORMATEXTENSIBLE &record);
    void SetSized(const void *bytes, size_t size);   // a record from a file, of 14 bytes or more

    bool IsExtensible() const;
    // The tag that counts: the sub-format's when the record is extensible and the sub-format known.
    uint16_t GetFormatTag() const;
    bool IsFloat() const { return GetFormatTag() == FormatTag::Float; }
    void SetFormatTag(uint16_t tag);   // of an extensible record the sub-format
    void SetFormatTagRaw(uint16_t tag) { record_.wFormatTag = tag; }
    void SetChannels(uint16_t channels, bool recalcAlignment = true);
    void SetSamplesPerSec(uint32_t samplesPerSec, bool recalcAlignment = true);
    void SetBitsPerSample(uint16_t bits, bool recalcAlignment = true);
    // Samples narrower than the bytes that store them fill the high bits of these; the record, which then
    // becomes extensible, has their width. Without a stored width it is that of the next whole bytes.
    void SetValidBits(uint16_t bits, uint16_t storedBits = 0);
    uint16_t ValidBits() const;   // wBitsPerSample where the record has no smaller number
    // The format for the same samples without the bytes that hold no valid bits.
    XWaveFormat WithoutEmptyBytes() const;
    void SetChannelMask(uint32_t mask) { record_.dwChannelMask = mask; }   // only extensible records have one
    void SetAvgBytesPerSec(uint32_t bytes) { record_.nAvgBytesPerSec = bytes; }
    void RecalcAlignment();
    void ClearExtraBytes();
    bool MakePlain();        // false when there is no plain tag for it
    bool MakeExtensible();   // false when neither PCM nor float

    int64_t BytesToMS(int64_t bytes) const;
    int64_t MSToBytes(int64_t milliseconds) const;   // whole frames
    int64_t AlignBytes(int64_t bytes) const;         // down to whole frames
    uint32_t BytesPerSample() const { return record_.wBitsPerSample < 8 ? 1 : record_.wBitsPerSample / 8; }
    uint64_t SamplesToBytes(uint64_t samples) const { return samples * BytesPerSample(); }
    uint64_t BytesToSamples(uint64_t bytes) const { return bytes / BytesPerSample(); }

    bool IsSupportedSampleFormat() const;   // of PCM and float; others always are
    XStr ToText() const;                    // one line for traces
    const wchar_t *GetAudioQualityName() const;

private:
    WAVEFORMATEXTENSIBLE record_ = {};
    XMem rest_;   // extra bytes that the record has no room for
};

// The widths that the engine computes with.
bool IsSupportedSampleBits(uint32_t bits, bool isFloat);
// The same channels, bits and rate of the same kind, be the records plain or extensible.
bool SameWaveFormat(const XWaveFormat &a, const XWaveFormat &b);
// The speakers that so many channels usually stand for; 0 when there is no usual place for them.
uint32_t DefaultChannelMask(uint16_t channels);
// The speakers that the channels belong to, in their order: those that the record names, or else the usual
// ones.
uint32_t SpeakersOf(const XWaveFormat &format);
// Of seven channels the engine has the one behind the listener last, as the default mask does. Where the pair
// of the surround stands at his sides, that one comes before it.
bool HasRearBeforeSides(const XWaveFormat &format);
