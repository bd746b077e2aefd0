/*
 * Turns the boxes of an MP4 file into the tracks, times, chapters and encoder details of an
 * mp4file, and finds the payloads that hold its tags. Open runs a MovieParser over the top-level
 * boxes: "moov" fills the tracks, while the sample runs of "moof" boxes are collected apart and
 * joined to their tracks after the walk. Errors are exceptions, which are caught where one track
 * or the tags can be given up without losing the rest. The tag functions don't depend on Open, and
 * FindTrackUdta also works on a "moov" payload in memory.
 */
#include "tags/mp4/mp4file.h"

#include "tags/mp4/chapters.h"
#include "tags/mp4/encoder_info.h"
#include "tags/mp4/fragments.h"
#include "tags/mp4/sample_description.h"

#include <optional>

namespace lib4pm
{

// The remainder is smaller than fromScale, so its product with toScale fits into 64 bits, and
// adding half of fromScale rounds to the nearest unit. For 100000 samples at 44100 Hz in units of
// 100 ns, the 2 whole seconds give 20000000 and the other 11800 samples give 2675737, together
// 22675737.
uint64_t ConvertTime(uint64_t time, uint32_t fromScale, uint32_t toScale)
{
    if (fromScale == 0)
        throw exception_invalid_timescale();
    // Divides in two steps, because the product of a long time and a fine time scale would overflow.
    return time / fromScale * toScale + (time % fromScale * toScale + fromScale / 2) / fromScale;
}

// Version 1 of these headers has 64-bit times. In both versions, a duration with all bits set is unknown.
static void ParseTimes(ByteView payload, uint32_t &timeScale, uint64_t &duration, const char *unknownVersion)
{
    stream_reader_mem fields(payload);
    const uint8_t version = fields.ReadU8();
    if (version > 1)
        throw exception(unknownVersion);
    const size_t width = version == 1 ? 8 : 4;
    // Passes the flags and the creation and modification times, which puts the time scale at
    // offset 12 in version 0 and at 20 in version 1.
    fields.Skip(3 + 2 * width);
    timeScale = fields.ReadU32BE();
    duration = fields.ReadNumber(width);
    if (width == 4 && duration == UINT32_MAX)
        duration = UnknownTime;
}

// The language of a media header is stored as three letters of five bits. Smaller numbers are those of an
// older list.
static std::string ParseLanguage(ByteView payload)
{
    // Reading the first byte without a check relies on ParseTimes having accepted the same payload
    // before: it throws if the payload is too short for the duration.
    const size_t offset = payload[0] == 1 ? 32 : 20;
    if (payload.size() < offset + 2)
        return {};
    const uint16_t code = stream_reader_mem(payload.subspan(offset)).ReadU16BE();
    std::string language;
    // Each letter is stored as its distance from 0x60. The code 0x15C7 splits into 5, 14 and 7,
    // which gives "eng". A code below 0x400 would have no first letter.
    for (const int shift : {10, 5, 0})
        language += static_cast<char>(0x60 + (code >> shift & 0x1F));
    return code < 0x400 || code > 0x7FFF || language == "und" ? std::string() : language;
}

// Edits without a start are silence, which delays the track. They are left out.
static std::vector<Edit> ParseEdits(const XMem &payload)
{
    constexpr size_t headerBytes = 8, rateBytes = 4;
    std::vector<Edit> edits;
    if (payload.size() < headerBytes)
        return edits;
    stream_reader_mem fields(payload);
    const size_t width = fields.ReadU8() == 1 ? 8 : 4;
    const uint64_t noStart = width == 8 ? UINT64_MAX : UINT32_MAX;
    fields.Skip(3);
    // Stops at the end of the payload even if the count promises more, so a table that is cut
    // short still yields its complete entries.
    for (uint32_t count = fields.ReadU32BE(); count > 0 && fields.Left() >= 2 * width + rateBytes; --count) {
        const uint64_t length = fields.ReadNumber(width), start = fields.ReadNumber(width);
        fields.Skip(rateBytes);
        if (start != noStart)
            edits.push_back({start, length});
    }
    return edits;
}

namespace
{

// Holds the state of one pass over a file. The reader and the mp4file are only referenced, so both
// must outlive it.
class MovieParser
{
public:
    MovieParser(file_reader &reader, mp4file &file) : reader_(reader), file_(file), fragments_(reader) {}

    void ParseTopLevel();

private:
    XMem Load(const Box &box) { return reader_.Load(box.PayloadStart(), box.PayloadSize()); }
    void ParseMoov(const Box &moov);
    void ParseTrak(const Box &trak, mp4track &track);
    void ParseMdia(const Box &mdia, mp4track &track);
    void ParseStbl(const Box &stbl, mp4track &track);
    void AddFragments();

    file_reader &reader_;
    mp4file &file_;
    FragmentParser fragments_;
};

void MovieParser::ParseTopLevel()
{
    bool moovSeen = false, mdatSeen = false;
    BoxWalker walker(reader_, 0, reader_.size());
    for (Box box; walker.Next(box);) {
        // Updated before the checks for truncation, so that a truncated "mdat" counts as seen and
        // ends the walk instead of throwing. If "moov" came earlier, the file can be used; if it
        // was to follow, the check after the loop throws.
        mdatSeen = mdatSeen || box.Type == "mdat"_box;
        if (box.Truncated && (!mdatSeen || box.Type == "moov"_box || box.Type == "moof"_box))
            throw exception_truncation();
        if (box.Truncated)
            break;   // the file is truncated, but the available part may be playable
        if (box.Type == "moov"_box) {
            if (moovSeen)
                throw exception("duplicate moov box");
            moovSeen = true;
            ParseMoov(box);
        } else if (box.Type == "moof"_box) {
            fragments_.ParseMoof(box);
        }
    }
    if (!moovSeen)
        throw exception("moov box not found");
    AddFragments();
}

void MovieParser::ParseMoov(const Box &moov)
{
    parse_with(reader_, moov, [&](const Box &child) {
        switch (child.Type) {
        case "mvhd"_box:
            ParseTimes(Load(child), file_.TimeScale, file_.Duration, "unknown mvhd version");
            break;
        case "trak"_box:
            // Skip a track that can't be read, so that the others still play.
            try {
                // The track is built apart and added only after Finish has succeeded, so a failure
                // leaves no half-read track in the list.
                mp4track track;
                ParseTrak(child, track);
                track.Finish();
                file_.Tracks.push_back(std::move(track));
            } catch (const exception &) {
            }
            break;
        case "mvex"_box:
            parse_with(reader_, child, [&](const Box &trex) {
                if (trex.Type == "trex"_box)
                    fragments_.ParseTrex(Load(trex));
            });
            break;
        case "udta"_box:
            try {
                ParseEncoderInfo(reader_, child, file_);
                ParseChapterList(reader_, child, file_.Chapters);
            } catch (const exception &) {
                // Files with damaged tags can still be played.
            }
            break;
        }
    });
}

void MovieParser::ParseTrak(const Box &trak, mp4track &track)
{
    parse_with(reader_, trak, [&](const Box &child) {
        switch (child.Type) {
        case "tkhd"_box: {
            const XMem header = Load(child);
            stream_reader_mem fields(header);
            fields.Skip(fields.ReadU8() == 1 ? 19 : 11);
            track.Id = fields.ReadU32BE();
            break;
        }
        case "mdia"_box:
            ParseMdia(child, track);
            break;
        case "tref"_box:
            parse_with(reader_, child, [&](const Box &reference) {
                // Only the first track ID is used. The loaded bytes are a temporary that the
                // reader merely views, so loading and reading must stay in one statement.
                if (reference.Type == "chap"_box)
                    track.ChapterTrack = stream_reader_mem(Load(reference)).ReadU32BE();
            });
            break;
        case "edts"_box:
            parse_with(reader_, child, [&](const Box &list) {
                if (list.Type == "elst"_box)
                    track.Edits = ParseEdits(Load(list));
            });
            break;
        }
    });
}

void MovieParser::ParseMdia(const Box &mdia, mp4track &track)
{
    parse_with(reader_, mdia, [&](const Box &child) {
        if (child.Type == "mdhd"_box) {
            const XMem header = Load(child);
            ParseTimes(header, track.TimeScale, track.Duration, "unknown mdhd version");
            track.Language = ParseLanguage(header);
        } else if (child.Type == "hdlr"_box && child.PayloadSize() >= 12) {
            const XMem handler = Load(child);
            stream_reader_mem fields(handler);
            fields.Skip(8);
            track.MediaType = fields.ReadU32BE();
        } else if (child.Type == "minf"_box) {
            parse_with(reader_, child, [&](const Box &stbl) {
                if (stbl.Type == "stbl"_box)
                    ParseStbl(stbl, track);
            });
        }
    });
}

void MovieParser::ParseStbl(const Box &stbl, mp4track &track)
{
    parse_with(reader_, stbl, [&](const Box &child) {
        switch (child.Type) {
        case "stsd"_box:
            return ParseStsd(track, Load(child));
        case "stts"_box:
            return track.ParseStts(stream_reader_mem(Load(child)));
        case "ctts"_box:
            return track.ParseCtts(stream_reader_mem(Load(child)));
        case "stss"_box:
            return track.ParseStss(stream_reader_mem(Load(child)));
        case "stsz"_box:
            return track.ParseStsz(stream_reader_mem(Load(child)));
        case "stz2"_box:
            return track.ParseStz2(stream_reader_mem(Load(child)));
        case "stsc"_box:
            return track.ParseStsc(stream_reader_mem(Load(child)));
        case "stco"_box:
            return track.ParseChunkOffsets(stream_reader_mem(Load(child)), 4);
        case "co64"_box:
            return track.ParseChunkOffsets(stream_reader_mem(Load(child)), 8);
        }
    });
}

// Tracks without runs keep the samples of their own tables. An error here is outside the try block
// of ParseMoov and therefore rejects the whole file, not just the track.
void MovieParser::AddFragments()
{
    const auto &runs = fragments_.Runs();
    for (size_t index = 0; index < file_.Tracks.size(); ++index) {
        mp4track &track = file_.Tracks[index];
        // Tracks without an ID are identified by their position.
        const auto found = runs.find(track.Id ? track.Id : static_cast<uint32_t>(index + 1));
        if (found == runs.end())
            continue;
        // A table of a few bytes can claim any number of equal samples, which would need memory when
        // converted to a list.
        if (track.SampleRangeBytes(0, track.SampleCount) > reader_.size())
            throw exception("Malformed file");
        track.BuildFromFragments(found->second);
    }
}

}   // namespace

// Starts from an empty object, so that nothing of a file opened before remains. After an
// exception, the contents may be incomplete.
void mp4file::Open(file_reader &reader)
{
    *this = {};
    MovieParser(reader, *this).ParseTopLevel();
    if (TimeScale == 0)
        throw exception("invalid or missing mvhd data");
    // When the movie header gives no duration, the first track with a usable one decides, not the
    // longest. A track of 441000 units at 44100 becomes 6000 at a movie scale of 600.
    for (const mp4track &track : Tracks)
        if ((Duration == 0 || Duration == UnknownTime) && track.Duration)
            Duration = ConvertTime(track.Duration, track.TimeScale, TimeScale);
    if (Duration == 0 || Duration == UnknownTime)
        throw exception("could not determine file duration");
    // Comes after all tracks are read, because a track refers to its chapter track by ID, and that
    // track may be stored later.
    ReadChapterTrack(reader, *this);
}

const mp4track *mp4file::FindTrackByCodec(uint32_t codec) const
{
    for (const mp4track &track : Tracks)
        if (track.Codec == codec)
            return &track;
    return nullptr;
}

// Each part ends where the next one starts, and the last at the end of the file, which requires
// chapters in order of time. Starts of 0 s and 60 s in a file of 180 s give the parts 0 to 60 s
// and 60 to 180 s.
std::vector<SubTrack> mp4file::SubTracks() const
{
    std::vector<SubTrack> tracks;
    for (const Chapter &chapter : Chapters) {
        if (!tracks.empty())
            tracks.back().End = chapter.Start;
        tracks.push_back({chapter.Start, 0, chapter.Title});
    }
    if (tracks.empty())
        tracks.emplace_back();
    tracks.back().End = ConvertTime(Duration, TimeScale, HundredNanoseconds);
    return tracks;
}

static uint32_t ReadMediaType(file_reader &reader, const Box &mdia)
{
    uint32_t type = 0;
    parse_with(reader, mdia, [&](const Box &child) {
        if (child.Type == "hdlr"_box && child.PayloadSize() >= 12)
            type = stream_reader_mem(reader.Load(child.PayloadStart() + 8, 4)).ReadU32BE();
    });
    return type;
}

// Gives a result only if there is exactly one sound or video track and it is a sound track. Sound
// with a text track for chapters counts as one, while sound with video counts as two and gives
// nothing. The positions in the returned box refer to the given reader, so they can't be used with
// another one.
std::optional<Box> FindTrackUdta(file_reader &reader, uint64_t start, uint64_t end)
try {
    std::optional<Box> found;
    int tracks = 0;
    parse_with(reader, start, end, [&](const Box &trak) {
        uint32_t mediaType = 0;
        std::optional<Box> udta;
        if (trak.Type == "trak"_box)
            parse_with(reader, trak, [&](const Box &child) {
                if (child.Type == "mdia"_box)
                    mediaType = ReadMediaType(reader, child);
                if (child.Type != "udta"_box)
                    return;
                parse_with(reader, child, [](const Box &) {});   // only a valid one can be edited
                udta = child;
            });
        // Decided after the walk through the track, because "udta" may come before the "mdia" box
        // that tells the media type.
        if (mediaType == "soun"_box)
            found = udta;
        tracks += mediaType == "soun"_box || mediaType == "vide"_box;
    });
    return tracks == 1 ? found : std::nullopt;
} catch (const exception &) {
    return std::nullopt;   // the tags of the file can still be read
}

// Walks through all top-level boxes even after finding "moov", to notice a second one. Outputs
// whose box isn't found are left untouched.
XMem extract_udta(file_reader &reader, XMem *movieMeta, XMem *trackUdta)
{
    std::optional<Box> moov, udta;
    BoxWalker walker(reader, 0, reader.size());
    for (Box box; walker.Next(box);) {
        if (box.Type != "moov"_box)
            continue;
        if (moov)
            throw exception("duplicate moov box");
        moov = box;
    }
    if (!moov)
        throw exception("moov box not found");
    parse_with(reader, *moov, [&](const Box &child) {
        // Loaded with its header, because makeNewMoov writes these bytes back as they are, while
        // it puts a new header around the "udta" payload.
        if (child.Type == "meta"_box && movieMeta)
            *movieMeta = reader.Load(child.Start, child.Size);
        if (IsDamagedType(child.Type, "udta"_box))
            throw exception("damaged udta box");
        if (child.Type != "udta"_box)
            return;
        // makeNewMoov drops all old "udta" children and writes a single one, so the contents of a
        // second box would be lost.
        if (udta)
            throw exception("duplicate udta box");
        udta = child;
    });
    if (const auto ofTrack =
            trackUdta ? FindTrackUdta(reader, moov->PayloadStart(), moov->End()) : std::nullopt)
        *trackUdta = reader.Load(ofTrack->PayloadStart(), ofTrack->PayloadSize());
    return udta ? reader.Load(udta->PayloadStart(), udta->PayloadSize()) : XMem();
}

}   // namespace lib4pm
