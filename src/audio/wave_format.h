#pragma once

#include "core/memory.h"
#include "core/text/text.h"

// Values of wFormatTag and of sub-formats.
namespace FormatTag
{
constexpr uint16_t PCM = 1;
constexpr uint16_t ADPCM = 2;
constexpr uint16_t Float = 3;
constexpr uint16_t ALaw = 6;
constexpr uint16_t MuLaw = 7;
constexpr uint16_t MPEG = 80;
constexpr uint16_t MP3 = 85;
constexpr uint16_t Extensible = 0xFFFE;   // the format is in SubFormat
}   // namespace FormatTag

struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];

    bool operator==(const GUID &) const = default;
};

// Describes audio in WAV files and between modules. Without the extension, it ends with cbSize.
struct WAVEFORMATEXTENSIBLE {
    uint16_t wFormatTag;
    uint16_t nChannels;
    uint32_t nSamplesPerSec;
    uint32_t nAvgBytesPerSec;
    uint16_t nBlockAlign;   // size of a frame in bytes
    uint16_t wBitsPerSample;
    uint16_t cbSize;   // number of bytes after this field
    uint16_t wValidBitsPerSample;
    uint32_t dwChannelMask;
    GUID SubFormat;

    bool operator==(const WAVEFORMATEXTENSIBLE &) const = default;
};
static_assert(sizeof(WAVEFORMATEXTENSIBLE) == 40);

// Describes the audio of a file, as reported by its decoder.
struct STQxAudioInfo {
    WAVEFORMATEXTENSIBLE WFXEx = {};
    int32_t bps = 0;   // bits per second
    int64_t Lengthmsec = 0;
    int64_t FileSize = 0;

    bool operator==(const STQxAudioInfo &) const = default;
};

// An audio format with any extra bytes. The fields are accessed as format->nChannels. Samples are those of
// single channels: n frames have n * nChannels samples.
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
    XMem ToBytes() const;   // as stored in files: 18 bytes, followed by the extra bytes

    void SetPCM(uint16_t channels, uint32_t samplesPerSec, uint16_t bits);
    // For PCM and float, calculates block alignment and byte rate, since many files have wrong values.
    void Set(const WAVEFORMATEXTENSIBLE &record);
    void SetSized(const void *bytes, size_t size);   // reads the structure from a file; at least 14 bytes

    bool IsExtensible() const;
    // Returns the format tag, or the sub-format of an extensible structure if it is known.
    uint16_t GetFormatTag() const;
    bool IsFloat() const { return GetFormatTag() == FormatTag::Float; }
    void SetFormatTag(uint16_t tag);   // sets the sub-format of an extensible structure
    void SetFormatTagRaw(uint16_t tag) { record_.wFormatTag = tag; }
    void SetChannels(uint16_t channels, bool recalcAlignment = true);
    void SetSamplesPerSec(uint32_t samplesPerSec, bool recalcAlignment = true);
    void SetBitsPerSample(uint16_t bits, bool recalcAlignment = true);
    // Sets the number of significant bits. Samples are stored in the highest of storedBits, or of the next
    // multiple of 8 if that is 0. If the two numbers differ, the format becomes extensible.
    void SetValidBits(uint16_t bits, uint16_t storedBits = 0);
    uint16_t ValidBits() const;   // wBitsPerSample if no smaller number is given
    // Returns the format of the same samples without the bytes that contain no valid bits.
    XWaveFormat WithoutEmptyBytes() const;
    void SetChannelMask(uint32_t mask) { record_.dwChannelMask = mask; }   // used only by extensible formats
    void SetAvgBytesPerSec(uint32_t bytes) { record_.nAvgBytesPerSec = bytes; }
    void RecalcAlignment();
    void ClearExtraBytes();
    bool MakePlain();        // returns false if no plain format tag exists
    bool MakeExtensible();   // returns false unless the format is PCM or float

    int64_t BytesToMS(int64_t bytes) const;
    int64_t MSToBytes(int64_t milliseconds) const;   // rounded to whole frames
    int64_t AlignBytes(int64_t bytes) const;         // rounds down to whole frames
    uint32_t BytesPerSample() const { return record_.wBitsPerSample < 8 ? 1 : record_.wBitsPerSample / 8; }
    uint64_t SamplesToBytes(uint64_t samples) const { return samples * BytesPerSample(); }
    uint64_t BytesToSamples(uint64_t bytes) const { return bytes / BytesPerSample(); }

    bool IsSupportedSampleFormat() const;   // checks PCM and float; returns true for all others
    XStr ToText() const;                    // a one-line description for debug logs
    const wchar_t *GetAudioQualityName() const;

private:
    WAVEFORMATEXTENSIBLE record_ = {};
    XMem rest_;   // extra bytes beyond record_
};

// Returns whether samples of this type can be processed.
bool IsSupportedSampleBits(uint32_t bits, bool isFloat);
// Returns whether type, channels, bits and sample rate are equal, whether or not they are extensible.
bool SameWaveFormat(const XWaveFormat &a, const XWaveFormat &b);
// Returns the usual speakers for this number of channels, or 0 if there are none.
uint32_t DefaultChannelMask(uint16_t channels);
// Returns the speakers of the channels as a mask: those named by the format, otherwise the usual
// ones.
uint32_t SpeakersOf(const XWaveFormat &format);
// Returns whether the channels of two formats with equally many belong to the same speakers. Those at the
// sides and behind the listener count as the same if there are only two of them. A single channel can't
// change places: mono that was split from stereo is still marked as "front left".
bool HaveSameSpeakers(const XWaveFormat &a, const XWaveFormat &b);
// Returns whether a format with seven channels has the rear centre before the side speakers. In the default
// order the rear centre is the last channel.
bool HasRearBeforeSides(const XWaveFormat &format);
