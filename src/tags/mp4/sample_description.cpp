/*
 * Fills a track with the codec, format and decoder setup from its "stsd" box. ParseStsd looks up
 * each entry in KnownCodecs, stores the codec and hands the entry to the parser for its kind.
 * These parsers read fields at fixed positions and then walk the child boxes, whose contents go
 * through ParseCodecSetup. The codec must be stored first, because the later steps check it. If
 * there are several known entries, later ones overwrite what earlier ones have set.
 */
#include "tags/mp4/sample_description.h"

#include <algorithm>

namespace lib4pm
{

// Limits how much decoder setup is accepted from "esds", "dfLa" and "alac" boxes.
constexpr size_t MaxSetupSize = 1048576;

// EntryType is what the file contains, Codec what the track stores, so variants such as "hev1" and
// "hvc1" become one codec. Name is used for video entries that don't name their compressor.
struct KnownCodec {
    uint32_t EntryType;
    uint32_t Codec;
    enum { Audio, Video, Text } Kind;
    const char *Name = "";
};

// Each Codec value must also occur as an EntryType of the same kind, since IsVideo looks up the
// stored codec in that column.
constexpr KnownCodec KnownCodecs[] = {
    {"mp4a"_box, "mp4a"_box, KnownCodec::Audio},
    {"ac-3"_box, "ac-3"_box, KnownCodec::Audio},
    {"ec-3"_box, "ec-3"_box, KnownCodec::Audio},
    {"alac"_box, "alac"_box, KnownCodec::Audio},
    {"samr"_box, "samr"_box, KnownCodec::Audio},
    {"damr"_box, "samr"_box, KnownCodec::Audio},
    {"sawp"_box, "sawp"_box, KnownCodec::Audio},
    {"twos"_box, "twos"_box, KnownCodec::Audio},
    {0x01000000, 0x01000000, KnownCodec::Audio},   // uncompressed samples
    {"fLaC"_box, "fLaC"_box, KnownCodec::Audio},
    {"Opus"_box, "Opus"_box, KnownCodec::Audio},
    {"mha1"_box, "mha1"_box, KnownCodec::Audio},
    {"mlpa"_box, "mlpa"_box, KnownCodec::Audio},
    {"mp4v"_box, "mp4v"_box, KnownCodec::Video, "MPEG-4 Video"},
    {"avc1"_box, "avc1"_box, KnownCodec::Video, "H.264"},
    {"hvc1"_box, "hvc1"_box, KnownCodec::Video, "H.265"},
    {"hev1"_box, "hvc1"_box, KnownCodec::Video, "H.265"},
    {"av01"_box, "av01"_box, KnownCodec::Video, "AV1"},
    {"text"_box, "text"_box, KnownCodec::Text},
};

// Returns null for unknown types, otherwise a pointer into the constant table, which nobody has to
// free.
static const KnownCodec *FindCodec(uint32_t entryType)
{
    const auto *const found = std::ranges::find(KnownCodecs, entryType, &KnownCodec::EntryType);
    return found == std::end(KnownCodecs) ? nullptr : found;
}

bool mp4track::IsVideo() const
{
    const KnownCodec *const codec = FindCodec(Codec);
    return codec && codec->Kind == KnownCodec::Video;
}

static void Expect(bool condition, const char *message)
{
    if (!condition)
        throw exception(message);
}

// Replaces the rate and channels of the sample entry with those of the decoder setup. The bytes 12
// 10 (hex) hold the bits 00010 0100 0010: object type 2, rate index 4 for 44100 Hz, and 2
// channels.
static void ReadAudioSpecificConfig(mp4track &track)
{
    constexpr uint32_t rates[16] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                    22050, 16000, 12000, 11025, 8000,  7350};
    BitReader bits(track.Setup);
    // The value 31 is an escape: the object type then continues in 6 more bits, which must be
    // consumed to reach the rate.
    if (bits.Read(5) == 31)
        bits.Read(6);
    const uint32_t index = bits.Read(4);
    // Index 15 means that the rate itself follows in 24 bits. The table ends with zeros for 13 and
    // 14, which leave the rate as it was.
    if (const uint32_t rate = index == 15 ? bits.Read(24) : rates[index])
        track.SampleRate = rate;
    const uint32_t channels = bits.Read(4);
    // Configuration 7 stands for 8 channels. For 0 and values above 7, the number from the sample
    // entry stays.
    if (channels >= 1 && channels <= 7)
        track.Channels = channels == 7 ? 8 : channels;
}

// Walks nested descriptors: an optional one with tag 3, a required one with tag 4, and within it
// the decoder setup with tag 5. The first four bytes are version and flags.
static void ParseEsds(mp4track &track, ByteView payload)
{
    Expect(payload.size() > 4 && payload.size() <= MaxSetupSize, "invalid esds atom (4)");
    stream_reader_mem fields(payload.subspan(4));
    if (fields.ReadU8() == 3) {
        Expect(fields.ReadDescriptorLength() >= 20, "invalid esds atom (1)");
        fields.Skip(3);
    } else {
        fields.Skip(2);
    }
    Expect(fields.ReadU8() == 4, "invalid esds atom (2)");
    // The 13 bytes are the object type, the 4 skipped bytes and two bit rates of 4 bytes each.
    Expect(fields.ReadDescriptorLength() >= 13, "invalid esds atom (3)");
    track.ObjectType = fields.ReadU8();
    fields.Skip(4);   // stream type, buffer size
    track.HighestBitRate = fields.ReadU32BE();
    track.StatedBitRate = fields.ReadU32BE();
    // The decoder setup is optional. Without it, track.Setup stays unchanged.
    if (fields.Left() > 0 && fields.ReadU8() == 5) {
        const ByteView setup = fields.ReadBytes(fields.ReadDescriptorLength());
        track.Setup.assign(setup.begin(), setup.end());
    }
}

// Creates the header packet of an Ogg Opus stream. An MP4 file has the same fields, but in big-endian order.
static XMem MakeOpusHead(ByteView payload)
{
    // After the version come ten bytes: channels, samples to skip, sample rate, gain and mapping
    // family. With the signature and the new version 1, this makes 19 bytes. Bytes 9 and 18 are
    // single-byte fields and need no reversal.
    Expect(payload.size() >= 11 && payload[0] == 0, "Malformed Opus decoder setup");
    XMem head = {'O', 'p', 'u', 's', 'H', 'e', 'a', 'd', 1};
    head.insert(head.end(), payload.begin() + 1, payload.begin() + 11);
    std::reverse(head.begin() + 10, head.begin() + 12);   // samples to skip
    std::reverse(head.begin() + 12, head.begin() + 16);   // sample rate of the source
    std::reverse(head.begin() + 16, head.begin() + 18);   // gain
    return head;
}

// Bits 11 to 13 are the channel mode, and bit 10 adds the low-frequency channel. For 103D40 (hex),
// mode 7 gives 5 channels and the bit is set, so the result is 6.
static uint32_t ReadAC3Channels(ByteView payload)
{
    constexpr uint32_t channelsOfMode[8] = {2, 1, 2, 3, 3, 4, 4, 5};
    const uint32_t fields = stream_reader_mem(payload).ReadU24BE();
    return channelsOfMode[fields >> 11 & 7] + (fields >> 10 & 1);
}

// Handles one child box of a sample entry. Unknown types are ignored, but most known ones throw if
// they don't belong to the track's codec.
static void ParseCodecSetup(mp4track &track, uint32_t type, ByteView payload)
{
    switch (type) {
    case "dac3"_box:
        track.Channels = ReadAC3Channels(payload);
        break;
    case "mhaC"_box:
        Expect(track.Codec == "mha1"_box, "mhaC not expected here");
        Expect(payload.size() <= 1024, "Malformed MPEG-H setup");
        track.Setup.assign(payload.begin(), payload.end());
        break;
    case "dfLa"_box:
        Expect(track.Codec == "fLaC"_box, "dfLa not expected here");
        Expect(payload.size() >= 4 && payload.size() <= MaxSetupSize, "Malformed FLAC decoder setup");
        track.Setup = {'f', 'L', 'a', 'C'};   // replaces version and flags with the signature of a FLAC file
        track.Setup.insert(track.Setup.end(), payload.begin() + 4, payload.end());
        break;
    case "alac"_box:
        Expect(track.Codec == "alac"_box, "alac atom not expected here");
        Expect(payload.size() <= MaxSetupSize, "Malformed ALAC decoder setup");
        track.Setup.assign(payload.begin(), payload.end());
        // Only needed if the rate didn't fit into the sample entry. It is the last field of the
        // 24-byte setup, which follows 4 bytes of version and flags, hence position 24 and a
        // minimum of 28 bytes.
        if (track.SampleRate == 0 && payload.size() >= 28)
            track.SampleRate = stream_reader_mem(payload.subspan(24)).ReadU32BE();
        break;
    case "esds"_box:
        Expect(track.Codec == "mp4a"_box || track.Codec == "mp4v"_box, "esds not expected here");
        ParseEsds(track, payload);
        break;
    case "dOps"_box:
        Expect(track.Codec == "Opus"_box, "dOps not expected here");
        track.Setup = MakeOpusHead(payload);
        break;
    }
}

// The common fields take 28 bytes, and the child boxes follow them. In a version 1 entry of
// QuickTime, 16 more bytes come first, so the boxes start at 44.
static void ParseAudioSampleEntry(mp4track &track, ByteView payload, bool isQuickTime)
{
    stream_reader_mem fields(payload);
    fields.Skip(8);
    const uint16_t version = fields.ReadU16BE();
    fields.Skip(6);
    track.Channels = fields.ReadU16BE();
    track.BitsPerSample = fields.ReadU16BE();
    fields.Skip(4);
    track.SampleRate = fields.ReadU16BE();   // 0 if it doesn't fit into 16 bits
    fields.Skip(2);
    if (isQuickTime)
        fields.Skip(version == 1 ? 16 : version == 2 ? 36 : 0);

    const auto parseSetup = [&track](ByteView parent, const Box &child) {
        ParseCodecSetup(track, child.Type, PayloadOf(parent, child));
    };
    memory_reader reader(payload);
    parse_with(reader, payload.size() - fields.Left(), payload.size(), [&](const Box &child) {
        if (child.Type != "wave"_box)
            return parseSetup(payload, child);
        const ByteView boxes =
            PayloadOf(payload, child);   // QuickTime files have the other boxes in this one
        memory_reader boxReader(boxes);
        BoxWalker walker(boxReader, 0, boxes.size());
        for (Box box; walker.Next(box);)
            parseSetup(boxes, box);
    });
    // This has to wait until the child boxes are parsed, because the setup comes from the "esds"
    // among them.
    if (track.Codec == "mp4a"_box && !track.Setup.empty())
        ReadAudioSpecificConfig(track);
}

// Rate and channels are fixed for this codec. The entry is only checked: its time scale mustn't be
// 0, and its first child must be "damr".
static void ParseAmrSampleEntry(mp4track &track, ByteView payload)
{
    stream_reader_mem fields(payload);
    fields.Skip(24);
    if (fields.ReadU16BE() == 0)
        throw exception_invalid_timescale();
    fields.Skip(2);
    memory_reader reader(payload);
    Box child;
    Expect(BoxWalker(reader, payload.size() - fields.Left(), payload.size()).Next(child) &&
               child.Type == "damr"_box,
           "expected damr header");
    track.SampleRate = 8000;
    track.Channels = 1;
}

// The name is a length byte and 31 characters, starting at byte 42. With 4 more bytes after it,
// the child boxes start at 78.
static void ParseVisualSampleEntry(mp4track &track, ByteView payload, const char *codecName)
{
    stream_reader_mem fields(payload);
    fields.Skip(24);
    track.Width = fields.ReadU16BE();
    track.Height = fields.ReadU16BE();
    fields.Skip(14);
    const uint8_t length = fields.ReadU8();
    const std::string_view name = AsText(fields.ReadBytes(31));
    // A length above 31 can't be valid and counts as no name. Otherwise the name ends at its
    // length or at the first zero, whichever comes first; without a zero, find returns a huge
    // value and the length wins.
    track.Name = length < 32 ? name.substr(0, std::min<size_t>(length, name.find('\0'))) : "";
    if (track.Name.empty())
        track.Name = codecName;
    // Limited to what is left, so that an entry may end right after the name.
    fields.Skip(std::min<size_t>(fields.Left(), 4));   // colour depth and table
    memory_reader reader(payload);
    BoxWalker walker(reader, payload.size() - fields.Left(), payload.size());
    for (Box child; walker.Next(child);)
        if (child.Type == "esds"_box)
            ParseCodecSetup(track, child.Type, PayloadOf(payload, child));
}

// The first 8 bytes are version, flags and the number of entries. That number isn't used; the
// boxes themselves determine the entries.
void ParseStsd(mp4track &track, ByteView payload)
{
    Expect(payload.size() >= 8, "invalid stsd atom");
    memory_reader reader(payload);
    const auto parseEntry = [&](const Box &entry) {
        const KnownCodec *const codec = FindCodec(entry.Type);
        // An unknown entry leaves the track untouched, so a known one beside it still counts.
        if (!codec)
            return;
        track.Codec = codec->Codec;
        const ByteView content = PayloadOf(payload, entry);
        if (track.Codec == "samr"_box) {
            ParseAmrSampleEntry(track, content);
        } else if (track.Codec == "sawp"_box) {
            track.SampleRate = 16000;
            track.Channels = 1;
        } else if (codec->Kind == KnownCodec::Audio) {
            // The additional QuickTime fields are only expected if the version of the "stsd" box
            // is 0.
            ParseAudioSampleEntry(track, content, payload[0] == 0);
        } else if (codec->Kind == KnownCodec::Video) {
            ParseVisualSampleEntry(track, content, codec->Name);
        }
    };
    parse_with(reader, 8, payload.size(), parseEntry, true);
}

}   // namespace lib4pm
