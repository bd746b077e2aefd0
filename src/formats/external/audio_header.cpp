/*
 * Recognizes a local file by its first 24 bytes after a leading ID3v2 tag, and hands it to the
 * reader for that format. Each reader fills an AudioHeader straight from the fields of the
 * container or first frame, without decoding. Readers return nothing, or leave a field empty or
 * zero, where the header does not settle it. ReadAudioHeader then drops incomplete results, and
 * the decoder starts ffmpeg instead.
 */
#include "formats/external/audio_header.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "formats/external/asf_objects.h"
#include "formats/external/frame_check.h"
#include "tags/id3/frames.h"
#include "tags/matroska/segment.h"

#include <algorithm>
#include <array>

namespace
{

using Start = std::array<uint8_t, 24>;

template <class Key>
struct Codec {
    Key Id;
    const wchar_t *Name;
};

// Returns an empty name for an identifier that is not in the table. ReadAudioHeader treats this as
// no header, so an unlisted codec goes to ffmpeg.
template <class Key, size_t count>
XStr FindCodec(const Codec<Key> (&codecs)[count], const Key &id)
{
    const auto found = std::ranges::find(codecs, id, &Codec<Key>::Id);
    return found == std::end(codecs) ? XStr() : found->Name;
}

// The type-specific data of a stream is a WAVEFORMATEX structure.
std::optional<AudioHeader> ReadASFHeader(XMediaFile &file, int64_t start)
{
    constexpr Codec<uint32_t> codecs[] = {{0x160, L"wmav1"}, {0x161, L"wmav2"}, {0x162, L"wmapro"}};
    // Offsets count from the start of the object, so they include its GUID of 16 bytes and its
    // size of 8.
    constexpr size_t durationOffset = 64, prerollOffset = 80, flagsOffset = 88, typeOffset = 24,
                     formatOffset = 78;
    constexpr uint32_t isBroadcast = 1;   // so that the duration is unknown
    constexpr uint64_t ticksPerMs = 10000;
    AudioHeader header;
    int audioStreams = 0;
    const int64_t end = ASF::ForEachObject(file, start, [&](std::string_view id, int64_t offset) {
        uint8_t object[92];
        if ((id != ASF::FileProperties && id != ASF::StreamProperties) ||
            !file.ReadAt(offset, object, sizeof object))
            return;
        // For a broadcast the duration stays 0, so that ReadAudioHeader rejects the header.
        if (id == ASF::FileProperties && !(object[flagsOffset] & isBroadcast)) {
            // The stated duration is in units of 100 ns and includes the preroll, which is in
            // milliseconds: 2,030,000,000 ticks are 203,000 ms, less a preroll of 3,000 ms gives
            // 200,000 ms.
            header.DurationMs =
                static_cast<int64_t>(ReadLittleEndian<uint64_t>(&object[durationOffset]) / ticksPerMs) -
                ReadLittleEndian(&object[prerollOffset]);
        } else if (AsText(std::span(object).subspan(typeOffset, ASF::GUIDSize)) == ASF::Audio) {
            ++audioStreams;
            header.Codec = FindCodec(codecs, ReadLittleEndian(&object[formatOffset], 2));
            header.Channels = ReadLittleEndian<uint16_t>(&object[formatOffset + 2]);
            header.SampleRate = ReadLittleEndian(&object[formatOffset + 4]);
        }
    });
    header.AudioSize = file.GetSize() - end;
    // A further audio stream overwrites the fields of the one before, so the result is valid for
    // exactly one.
    return audioStreams == 1 ? std::optional(header) : std::nullopt;
}

std::optional<AudioHeader> ReadTrueAudioHeader(XMediaFile &file, int64_t start, const Start &bytes)
{
    constexpr size_t channelsOffset = 6, rateOffset = 10, lengthOffset = 14;
    AudioHeader header = {.Codec = L"tta",
                          .Channels = ReadLittleEndian<uint16_t>(&bytes[channelsOffset]),
                          .SampleRate = ReadLittleEndian(&bytes[rateOffset]),
                          .AudioSize = file.GetSize() - start};
    // Widened before multiplying, since 32 bits would overflow after about 97 seconds at 44.1 kHz.
    // With a rate of 0 the duration stays 0, and the header is rejected later.
    if (header.SampleRate > 0)
        header.DurationMs = int64_t{ReadLittleEndian(&bytes[lengthOffset])} * 1000 / header.SampleRate;
    return header;
}

// Also returns 0 for what is no number.
double Limited(double value, double max)
{
    // The order of the arguments matters: std::max returns its first one if the comparison with
    // NaN is false. The callers convert the result to an integer, which is undefined for NaN or
    // values out of range.
    return std::min(std::max(0.0, value), max);
}

// Several tracks are left to ffmpeg, and so are codecs whose output may differ from what the track states.
std::optional<AudioHeader> ReadMatroskaHeader(XMediaFile &input)
try {
    using namespace Matroska;
    const Codec<std::string> codecs[] = {{"A_FLAC", L"flac"}, {"A_VORBIS", L"vorbis"}, {"A_OPUS", L"opus"}};
    constexpr uint32_t opusRate = 48000;
    constexpr double nanosecondsPerMs = 1e6;
    XFile file;
    if (!file.OpenReadMedia(input.Source()))
        return {};
    const Segment segment(file, Segment::Purpose::Read);
    const EBML::Reader &reader = segment.Reader();
    AudioHeader header = {.Codec = {}, .Channels = 1, .AudioSize = input.GetSize()};
    // The scale is the number of nanoseconds per unit of the duration. Without a TimestampScale
    // element, one unit is a millisecond.
    double scale = nanosecondsPerMs, duration = 0;
    int audioTracks = 0;
    segment.ForEachChildOf(Id::Info, [&](const EBML::Element &child) {
        if (child.Id == Id::TimestampScale)
            scale = static_cast<double>(reader.ReadUInt(child));
        else if (child.Id == Id::Duration)
            duration = reader.ReadFloat(child);
    });
    segment.ForEachChildOf(Id::Tracks, [&](const EBML::Element &track) {
        const auto codec = reader.FindChild(track, Id::CodecID), audio = reader.FindChild(track, Id::Audio);
        // Video and subtitle tracks have no Audio element and are not counted, so a film with one
        // audio track still gets a header.
        if (!codec || !audio)
            return;
        ++audioTracks;
        header.Codec = FindCodec(codecs, reader.ReadUTF8(*codec));
        if (const auto channels = reader.FindChild(*audio, Id::Channels))
            header.Channels = static_cast<uint16_t>(reader.ReadUInt(*channels));
        if (const auto rate = reader.FindChild(*audio, Id::SamplingFrequency))
            header.SampleRate = static_cast<uint32_t>(Limited(reader.ReadFloat(*rate), 1e9));
        // Must come after the stated rate is read, since it replaces it: Opus is decoded at 48
        // kHz, whatever the rate of the original recording.
        if (header.Codec == L"opus")
            header.SampleRate = opusRate;
    });
    header.DurationMs = static_cast<int64_t>(Limited(duration * scale / nanosecondsPerMs, 1e12));
    return audioTracks == 1 ? std::optional(header) : std::nullopt;
} catch (const EBML::ParseError &) {
    return {};
}

// ETSI TS 102 366, 4.3 and 4.4. All frames have the same bit rate.
std::optional<AudioHeader> ReadAC3Header(XMediaFile &file, int64_t start, const Start &bytes)
{
    constexpr uint32_t rates[] = {48000, 44100, 32000};
    constexpr uint16_t channels[] = {2, 1, 2, 3, 3, 4, 4, 5};
    constexpr uint8_t ordinary = 8;   // others have half of the rate, or are E-AC-3
    // The upper two bits of byte 4 select the sample rate. The lower six are a frame size code,
    // and two successive codes share a bit rate, hence the halving: 0x1C gives 48000 Hz and entry
    // 14 of AC3BitRates.
    const size_t rate = bytes[4] >> 6, size = (bytes[4] & 0x3F) / 2, mode = bytes[6] >> 5;
    // Must precede the table lookups below, since the two bits of the rate can be 3 and the halved
    // size code can be up to 31.
    if (bytes[5] >> 3 > ordinary || rate >= std::size(rates) || size >= std::size(AC3BitRates))
        return {};
    // The flag of the low-frequency channel comes after up to two mixing levels of two bits.
    const bool hasCentre = (mode & 1) && mode != 1, hasSurround = mode & 4, isStereo = mode == 2;
    const int levels = hasCentre + hasSurround + isStereo;
    // The mode takes bits 15 to 13 of this word. Stereo (mode 2) has one level, so the flag is bit
    // 10; mode 7 has two, so it is bit 8.
    const bool hasBass = ReadBigEndian(&bytes[6], 2) >> (12 - 2 * levels) & 1;
    const int64_t audioSize = file.GetSize() - start;
    return AudioHeader{.Codec = L"ac3",
                       .Channels = static_cast<uint16_t>(channels[mode] + hasBass),
                       .SampleRate = rates[rate],
                       .DurationMs = audioSize * 8 / AC3BitRates[size],
                       .AudioSize = audioSize};
}

std::optional<AudioHeader> ReadHeaderOfFormat(XMediaFile &file)
{
    Start bytes;
    if (file.IsRemote() || !file.ReadAt(0, bytes.data(), bytes.size()))
        return {};
    // The size is 0 without an ID3v2 tag. Otherwise the bytes are read again behind the tag, as
    // the signatures and the offsets in the readers count from there.
    const auto start = static_cast<int64_t>(id3parser::tagSize(bytes));
    if (start > 0 && !file.ReadAt(start, bytes.data(), bytes.size()))
        return {};
    const std::string_view text = AsText(bytes);
    if (text.starts_with(ASF::Header))
        return ReadASFHeader(file, start);
    if (text.starts_with("TTA1"))
        return ReadTrueAudioHeader(file, start, bytes);
    if (text.starts_with("\x0B\x77"))
        return ReadAC3Header(file, start, bytes);
    return ReadBigEndian(bytes.data()) == Matroska::Id::Header ? ReadMatroskaHeader(file) : std::nullopt;
}

}   // namespace

int32_t AudioHeader::BitRate() const
{
    // Bits per millisecond are kbit/s: 4,000,000 bytes in 200,000 ms give 160, returned as 160000.
    // The upper limit keeps the product within 32 bits. DurationMs must not be 0, which
    // ReadAudioHeader ensures for what it returns.
    return static_cast<int32_t>(std::clamp<int64_t>(AudioSize * 8 / DurationMs, 0, INT32_MAX / 1000) * 1000);
}

std::optional<AudioHeader> ReadAudioHeader(XMediaFile &file)
{
    const std::optional<AudioHeader> header = ReadHeaderOfFormat(file);
    // The readers rely on this check and leave zeros or an empty codec for what they could not
    // determine.
    const bool isComplete = header && !header->Codec.IsEmpty() && header->Channels > 0 &&
                            header->SampleRate > 0 && header->DurationMs > 0;
    return isComplete ? header : std::nullopt;
}
