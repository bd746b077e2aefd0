/*
 * Takes the encoder's name and a gapless text from the item list in "udta", and computes which
 * audio samples of a track are to be played. ParseEncoderInfo leaves both texts in mp4file, so it
 * has to run before SubTrackRange, which prefers the gapless text and falls back to the track's
 * edits. EditedRanges uses the edits alone. Spans are kept in units of 100 ns and become samples
 * only when they are returned.
 */
#include "tags/mp4/encoder_info.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace lib4pm
{

// Reads the first text value of an item. Without one, the text stays unchanged.
static void TakeText(file_reader &reader, const Box &item, std::string &text)
{
    bool taken = false;
    parse_with(reader, item, [&](const Box &child) {
        if (child.Type != "data"_box || taken)
            return;
        const XMem payload = reader.Load(child.PayloadStart(), child.PayloadSize());
        stream_reader_mem fields(payload);
        const uint32_t type = fields.ReadU32BE();
        fields.Skip(4);
        const ByteView value = fields.ReadBytes(fields.Left());
        // Types 1, 2, 4 and 5 pass, of which 2 and 5 are UTF-16. A rejected value leaves the flag
        // unset, so a later "data" box can still provide the text.
        if (value.empty() || type == 0 || type > 5 || type == 3)
            return;
        text = type == 2 || type == 5 ? TextFromUTF16BE(value).ToUTF8() : std::string(AsText(value));
        taken = true;
    });
}

static bool IsGaplessInfo(file_reader &reader, const Box &item)
{
    XStr nameSpace, name;
    parse_with(reader, item, [&](const Box &child) {
        // Four bytes precede the text in these boxes. A shorter payload has to be refused here,
        // because the subtraction below would wrap around.
        if ((child.Type != "mean"_box && child.Type != "name"_box) || child.PayloadSize() < 4)
            return;
        const XMem text = reader.Load(child.PayloadStart() + 4, child.PayloadSize() - 4);
        (child.Type == "mean"_box ? nameSpace : name) = XStr::FromUTF8(AsText(text));
    });
    // An item without a name space is accepted, one with a different name space is not.
    return name.Equals(L"iTunSMPB", true) &&
           (nameSpace.IsEmpty() || nameSpace.Equals(L"com.apple.iTunes", true));
}

static void ParseItems(file_reader &reader, const Box &ilst, mp4file &file)
{
    parse_with(reader, ilst, [&](const Box &item) {
        if (item.Type == "\251too"_box)
            TakeText(reader, item, file.EncodingTool);
        else if (item.Type == "----"_box && IsGaplessInfo(reader, item))
            TakeText(reader, item, file.GaplessInfo);
    });
}

void ParseEncoderInfo(file_reader &reader, const Box &udta, mp4file &file)
{
    bool metaSeen = false;
    parse_with(reader, udta, [&](const Box &meta) {
        // The exchange runs only for a "meta" box, so other boxes don't set the flag, and just the
        // first "meta" box is read.
        if (meta.Type != "meta"_box || std::exchange(metaSeen, true))
            return;
        parse_with(reader, StartOfMetaChildren(reader, meta), meta.End(), [&](const Box &child) {
            if (child.Type == "ilst"_box)
                ParseItems(reader, child, file);
        });
    });
}

struct GaplessRange {
    uint64_t Delay = 0;
    uint64_t Samples = 0;
};

// The text has hexadecimal fields: 0, encoder delay, padding, number of samples of the music, and others.
static GaplessRange ParseGaplessInfo(const std::string &text)
{
    // Each call goes on where the last one stopped. " 00000000 00000840 000001C0 00000000000A1C00"
    // gives a delay of 0x840 = 2112 and 0xA1C00 = 662528 samples. If a field can't be read, it and
    // the following ones become 0, and 0 samples count as no information.
    uint64_t fields[4] = {};
    const char *at = text.c_str();
    for (uint64_t &field : fields) {
        char *end = nullptr;
        field = std::strtoull(at, &end, 16);
        at = end;
    }
    return {fields[1], fields[3]};
}

// In units of 100 ns.
struct AudioSpan {
    uint64_t Start;
    uint64_t End;
    bool IncludesDecoderDelay;   // in the start
};

static uint64_t MovieEnd(const mp4file &file)
{
    return ConvertTime(file.Duration, file.TimeScale, HundredNanoseconds);
}

// The edit's length is in the movie's time scale, which is often only milliseconds.
static uint64_t EditPrecision(const mp4file &file)
{
    // One tick of the movie's time scale, plus 1 for rounding: 10001 for a scale of 1000. The
    // scale must not be 0.
    return HundredNanoseconds / file.TimeScale + 1;
}

static AudioSpan FindEditedSpan(const mp4file &file, const mp4track &track, const Edit &edit)
{
    const uint64_t trackEnd =
        track.Duration ? ConvertTime(track.Duration, track.TimeScale, HundredNanoseconds) : MovieEnd(file);
    // Limited to the end of the track, because the unsigned rest would wrap around for an edit
    // that starts later.
    const uint64_t start = std::min(ConvertTime(edit.Start, track.TimeScale, HundredNanoseconds), trackEnd);
    const uint64_t length = ConvertTime(edit.Length, file.TimeScale, HundredNanoseconds);
    const uint64_t rest = trackEnd - start;
    // If the edit seems to end just before the track does, the whole rest of the track is meant.
    const bool endsEarlier = edit.Length && length < rest && rest - length > EditPrecision(file);
    return {start, endsEarlier ? start + length : trackEnd, true};
}

// Returns one for each part of the track that is played.
static std::vector<AudioSpan> FindEditedSpans(const mp4file &file, const mp4track &track)
{
    // This is the answer for a track without edits, and its end limits the total length below.
    const AudioSpan whole = FindEditedSpan(file, track, {});
    if (track.Edits.empty())
        return {whole};
    std::vector<AudioSpan> spans;
    uint64_t length = 0;
    for (const Edit &edit : track.Edits) {
        const AudioSpan span = FindEditedSpan(file, track, edit);
        const uint64_t end = spans.empty() ? 0 : spans.back().End;
        // Measured in both directions, as rounding can put the start slightly before the previous
        // end. Edits of 0 to 5 s and 5 to 9 s become one span of 0 to 9 s.
        const uint64_t distance = std::max(span.Start, end) - std::min(span.Start, end);
        if (!spans.empty() && distance <= EditPrecision(file))
            spans.back().End = span.End;   // nothing was cut out
        else
            spans.push_back(span);
        // Joined spans count too. Edits of 6 s and 5 s in a track of 10 s make 11 s, so the edits
        // are dropped in favor of the whole track.
        length += span.End - span.Start;
        if (length > whole.End)   // it repeats audio, maybe until the disk is full
            return {whole};
    }
    return spans;
}

static AudioSpan FindAudioSpan(const mp4file &file, const mp4track &track)
{
    // The tolerance for the gapless text: its start must be below this, and its end may lie at
    // most this far before the end of the movie.
    constexpr uint64_t halfSecond = 5000000;
    // With both numbers below this limit, their sum can't overflow.
    constexpr uint64_t maxSamples = uint64_t{1} << 40;

    const GaplessRange gapless = ParseGaplessInfo(file.GaplessInfo);
    if (gapless.Samples > 0 && gapless.Samples < maxSamples && gapless.Delay < maxSamples) {
        const uint64_t start = ConvertTime(gapless.Delay, track.TimeScale, HundredNanoseconds);
        const uint64_t end =
            ConvertTime(gapless.Delay + gapless.Samples, track.TimeScale, HundredNanoseconds);
        // The text may have been copied from another file. Without this check, such a text would cut off
        // music.
        if (start < halfSecond && end + halfSecond >= MovieEnd(file))
            return {start, end, file.IsNeroEncoded()};
    }
    // There is at least one span, since the first edit is always pushed. Later ones are left to
    // EditedRanges.
    return FindEditedSpans(file, track)[0];
}

std::pair<uint64_t, uint64_t> mp4file::SubTrackRange(const mp4track &track, uint32_t sampleRate,
                                                     uint32_t decoderDelay) const
{
    const AudioSpan span = FindAudioSpan(*this, track);
    // The second number is a length, not an end. The decoder's delay is added only to a start from
    // the gapless text of a file that IsNeroEncoded denies.
    return {ConvertTime(span.Start, HundredNanoseconds, sampleRate) +
                (span.IncludesDecoderDelay ? 0 : decoderDelay),
            ConvertTime(span.End - span.Start, HundredNanoseconds, sampleRate)};
}

std::vector<std::pair<uint64_t, uint64_t>> mp4file::EditedRanges(const mp4track &track,
                                                                 uint32_t sampleRate) const
{
    std::vector<std::pair<uint64_t, uint64_t>> ranges;
    for (const AudioSpan &span : FindEditedSpans(*this, track))
        ranges.emplace_back(ConvertTime(span.Start, HundredNanoseconds, sampleRate),
                            ConvertTime(span.End - span.Start, HundredNanoseconds, sampleRate));
    return ranges;
}

}   // namespace lib4pm
