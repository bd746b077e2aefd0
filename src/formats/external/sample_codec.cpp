/*
 * Chooses the sample format that ffmpeg is asked to write. One path reads the stream description
 * that ffmpeg has printed, the other looks at the first 24 bytes of a local file after its ID3
 * tag, and opens Matroska files fully to find the audio track. Both end in the small functions
 * that turn a depth into a codec name, where an empty text stands for 16 bits. BitsOf turns such a
 * name back into a number.
 */
#include "formats/external/sample_codec.h"

#include "core/byte_order.h"
#include "tags/id3/frames.h"
#include "tags/matroska/segment.h"

#include <algorithm>

namespace
{

// Rounds up to the next width offered, so 20 bits become pcm_s24le. A depth of 0, meaning unknown,
// gives the default.
XStr IntegerCodec(uint64_t bits)
{
    return bits > 24 ? L"pcm_s32le" : bits > 16 ? L"pcm_s24le" : L"";
}

// Every width but 64 gives 32 bits, including the 0 of a track that states no depth.
XStr FloatCodec(uint64_t bits)
{
    return bits == 64 ? L"pcm_f64le" : L"pcm_f32le";
}

XStr LossyCodec(bool wantsBest)
{
    return wantsBest ? FloatCodec(32) : XStr();
}

XStr CodecOfTrack(const std::string &codecId, uint64_t bits, bool wantsBest)
{
    // Compared as prefixes, so that "A_PCM/INT" matches both byte orders.
    constexpr const char *lossless[] = {"A_FLAC", "A_ALAC", "A_PCM/INT", "A_TTA1", "A_WAVPACK4", "A_MLP"};
    if (codecId == "A_TRUEHD")
        return IntegerCodec(24);
    if (codecId.starts_with("A_PCM/FLOAT"))
        return FloatCodec(bits);
    const auto isNamed = [&](const char *name) { return codecId.starts_with(name); };
    return std::ranges::any_of(lossless, isNamed) ? IntegerCodec(bits) : LossyCodec(wantsBest);
}

// Uses the first audio track.
XStr GuessFromMatroska(const XStr &path, bool wantsBest)
try {
    using namespace Matroska;
    XFile file;
    if (!file.OpenReadMedia(path))
        return {};
    const Segment segment(file, Segment::Purpose::Read);
    const EBML::Reader &reader = segment.Reader();
    std::optional<XStr> codec;
    segment.ForEachChildOf(Id::Tracks, [&](const EBML::Element &track) {
        const auto codecId = reader.FindChild(track, Id::CodecID), audio = reader.FindChild(track, Id::Audio);
        // The first track with a codec and audio settings decides. The optional is set even when
        // the choice is the empty text, so a later track can't replace a 16-bit one.
        if (codec || !codecId || !audio)
            return;
        const auto depth = reader.FindChild(*audio, Id::BitDepth);
        codec = CodecOfTrack(reader.ReadUTF8(*codecId), depth ? reader.ReadUInt(*depth) : 0, wantsBest);
    });
    return codec.value_or(XStr());
} catch (const EBML::ParseError &) {
    return {};
}

}   // namespace

XStr ExactSampleCodec(const ffmpegInputParser::Stream &stream, bool wantsBest)
{
    // ffmpeg also decodes lossy codecs to floating point, so only these codecs store floating-point samples.
    const bool storesFloat = stream.codec.StartsWith(L"pcm_") || stream.codec.StartsWith(L"wavpack");
    for (const XStr &parameter : stream.parameters) {
        if (parameter.StartsWith(L"s32")) {
            const size_t bracket = parameter.Text().find(L'(');   // "s32p (24 bit)"
            // With "s32p (24 bit)" the number stops at the space and gives 24. Without a bracket
            // all 32 bits count.
            const uint64_t bits =
                bracket == std::wstring::npos ? 0 : wcstoul(parameter.c_str() + bracket + 1, nullptr, 10);
            return IntegerCodec(bits == 0 ? 32 : bits);
        }
        if ((storesFloat || wantsBest) && (parameter.StartsWith(L"flt") || parameter.StartsWith(L"dbl")))
            return FloatCodec(parameter.StartsWith(L"dbl") ? 64 : 32);
    }
    return {};
}

XStr GuessSampleCodec(XMediaFile &file, bool wantsBest)
{
    uint8_t head[24];
    if (file.IsRemote() || !file.ReadAt(0, head, sizeof head))
        return {};
    // The second read replaces the head, so the offsets below count from the end of the tag.
    const auto start = static_cast<int64_t>(id3parser::tagSize(head));
    if (start > 0 && !file.ReadAt(start, head, sizeof head))
        return {};
    const std::string_view signature(reinterpret_cast<const char *>(head), 4);
    if (ReadBigEndian(head) == Matroska::Id::Header)
        return GuessFromMatroska(file.Source(), wantsBest);
    if (signature == "TTA1")
        return IntegerCodec(head[8]);
    // The block starts at byte 8, so its first 70 bits end 6 bits into byte 16. A stored 16 means
    // 24 bits.
    if (signature == "tBaK")   // the five bits after the first 70 of the stream info block
        return IntegerCodec((ReadLittleEndian(head + 16) >> 6 & 31) + 8);
    if (signature == ".snd") {   // encodings 2 to 5 are integers of 1 to 4 bytes, 6 and 7 floating point
        const uint32_t encoding = ReadBigEndian(head + 12);
        // Encoding 4 gives 8 * 3 = 24 bits, and 7 gives 32 * 2 = 64.
        return encoding == 6 || encoding == 7
                   ? FloatCodec(32 * (encoding - 5))
                   : IntegerCodec(encoding == 4 || encoding == 5 ? 8 * (encoding - 1) : 16);
    }
    constexpr uint32_t mlpSync = 0xF8726FBB;
    // The upper four bits count steps of 4 above 16: 1 means 20 bits, 2 means 24.
    return ReadBigEndian(head + 4) == mlpSync ? IntegerCodec(16 + 4 * (head[8] >> 4)) : LossyCodec(wantsBest);
}

uint16_t BitsOf(const XStr &sampleCodec)
{
    constexpr size_t prefixLength = 5;   // "pcm_s24le"
    return sampleCodec.IsEmpty()
               ? 16
               : static_cast<uint16_t>(wcstoul(sampleCodec.c_str() + prefixLength, nullptr, 10));
}
