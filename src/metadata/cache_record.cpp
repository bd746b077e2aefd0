/*
 * Turns the metadata of one disc into a byte record and back. EncodeCacheRecord feeds a
 * RecordWriter, which gathers the fields in one buffer and the distinct pictures in a list; Finish
 * puts the key and the pictures in front, so a reader knows them before the first tag refers to
 * one. ReadMetadata takes the fields from a RecordReader in the order in which they were written.
 * Nothing in a record names its fields, so both sides must change together. Malformed input throws
 * inside the reader, and the Decode functions turn that into an empty result.
 */
#include "metadata/cache_record.h"

#include "core/byte_order.h"
#include "core/exceptions.h"

#include <algorithm>
#include <span>
#include <utility>

// A record consists of little-endian 32-bit numbers and of blocks that start with their size. It contains the
// key, the pictures, the source, the track number offset, the found cover and its album, the tags of the
// disc, and the tags from each provider. Tags refer to pictures by their index. Newer records also tell
// what the disc lacks, its bar code, and which files were ripped or are missing.

namespace
{

// The order is part of the record format. The lists are stored without names, so inserting or
// moving one would assign stored tags to the wrong member.
constexpr TrackTags STIntelMetas::*CandidateLists[] = {
    &STIntelMetas::CorrivexMeta,    &STIntelMetas::DiscogsMeta, &STIntelMetas::GD3Meta,
    &STIntelMetas::MusicBrainzMeta, &STIntelMetas::FreedbMeta,  &STIntelMetas::CDTextMeta,
};

// These values are stored, so the bits must keep their meaning. A disc that lacks a cover and a
// lookup has 1 | 4 = 5.
constexpr uint32_t CoverBit = 1, BestTitlesBit = 2, LookupBit = 4;   // what the disc lacks
constexpr int32_t BarCodeEntry = -1;   // stands among the files in place of a track number

// Keeps a reference to the disc and pointers to the pictures it is given, so both must stay alive
// and unchanged until Finish has returned.
class RecordWriter
{
public:
    explicit RecordWriter(const DiscRecord &disc) : disc_(disc) {}

    void Number(size_t value) { AppendLittleEndian(body_, value); }
    void Text(const XStr &text) { AppendBlock(body_, text.ToUTF8()); }
    void Picture(const XMem &bytes) { Number(PictureIndex(bytes)); }

    void Tracks(const TrackTags &tracks)
    {
        // The list may be longer than the disc or shorter. Only positions that exist in both are
        // stored, since each entry needs the number of its track.
        const size_t count = std::min(tracks.size(), disc_.Tracks.size());
        Number(count);
        for (size_t index = 0; index < count; ++index) {
            NTag stored;
            for (const STInternalTag &element : tracks[index].Tags) {
                // The index replaces the value as decimal text, and the bytes are left out of the
                // tag. A cover on 12 tracks thus costs its bytes once and 12 short numbers.
                if (IsAlbumArtName(element.Name))
                    stored.Add(element.Name, XStr::FromUInt64(PictureIndex(element.Data)));
                else if (!IsMeasuredField(element.Name) || IsRipResult(element.Name))
                    stored.Tags.push_back(element);
            }
            Number(static_cast<size_t>(disc_.Tracks[index].Number));
            AppendBlock(body_, stored.ToRaw());
        }
    }

    void Files(const std::vector<RippedFile> &files)
    {
        for (const RippedFile &file : files) {
            Number(static_cast<size_t>(file.TrackNumber));
            AppendBlock(body_, PathToOS(file.Path));
            // Follows the time, as in "9/0/77/R/0/5/0/88/1 OK". The reader finds the values by
            // their position between the slashes, so new ones may only be added at the end.
            const XStr audio =
                XStr::Printf(L"/%d/%u/%s/%d/%s/%d/%u/%d", file.Audio.FaultyFrames, file.Audio.CRC,
                             file.Audio.Reader, file.Audio.HasUnmendedGaps, XStr::FromUInt64(file.Start),
                             file.WasKept, file.Audio.FileCRC, file.Audio.IsWhole);
            // Without a result, only the time is stored, and the audio values, Start and WasKept
            // are dropped. An empty result still leaves the blank, so it is read back as empty
            // rather than as none.
            Text(XStr::FromUInt64(file.Time) + (file.Result ? audio + L" " + *file.Result : XStr()));
            Text(file.Fields);
        }
    }

    XMem Finish() const
    {
        XMem record;
        AppendBlock(record, CacheKey(disc_));
        AppendLittleEndian(record, pictures_.size());
        for (const XMem *picture : pictures_)
            AppendBlock(record, *picture);
        record.insert(record.end(), body_.begin(), body_.end());
        return record;
    }

private:
    static void AppendBlock(XMem &out, const auto &bytes)
    {
        AppendLittleEndian(out, bytes.size());
        out.insert(out.end(), bytes.begin(), bytes.end());
    }

    size_t PictureIndex(const XMem &bytes)
    {
        // Compares the bytes and not the pointers, so that equal covers held by different tracks
        // share one index.
        const auto found =
            std::ranges::find_if(pictures_, [&](const XMem *known) { return *known == bytes; });
        const auto index = static_cast<size_t>(found - pictures_.begin());
        // If nothing was found, the index equals the old size, which is the place the new picture
        // gets: with 2 known pictures, the next one has index 2.
        if (index == pictures_.size())
            pictures_.push_back(&bytes);
        return index;
    }

    const DiscRecord &disc_;
    std::vector<const XMem *> pictures_;
    XMem body_;
};

// Throws invalid_input if the record is malformed.
class RecordReader
{
public:
    // The tags of tracks that the disc doesn't have are left out.
    RecordReader(const DiscRecord &disc, const XMem &record) : disc_(disc), rest_(record), key_(Block())
    {
        // A damaged count can't keep this loop busy for long. Each block takes at least the 4
        // bytes of its size, so Take throws once the record is used up.
        for (uint32_t count = Number(); count > 0; --count)
            pictures_.push_back(Block());
    }

    bool IsOfDisc() const { return std::ranges::equal(key_, CacheKey(disc_)); }
    bool IsAtEnd() const { return rest_.empty(); }
    uint32_t Number() { return ReadLittleEndian(Take(4).data()); }
    XMem Picture() { return PictureAt(Number()); }

    XStr Text() { return XStr::FromUTF8(String()); }
    const XStr &BarCode() const { return barCode_; }   // known after Files

    TrackTags Tracks()
    {
        uint32_t count = Number();
        // An empty list stays empty. Otherwise there is one tag per track of the disc, so that
        // positions match disc_.Tracks even if the record has no entry for some of them.
        TrackTags tracks(count > 0 ? disc_.Tracks.size() : 0);
        for (; count > 0; --count) {
            const size_t index = TrackIndex();
            const Bytes raw = Block();
            // The block has been taken already, so the reader stands at the next entry although
            // this one is skipped.
            if (index == disc_.Tracks.size())
                continue;
            NTag &tag = tracks[index];
            tag.FromRaw(raw.data(), raw.size());
            // Reverses what the writer did: the value holds the index of the picture, and is
            // cleared when the bytes are restored.
            for (STInternalTag &element : tag.Tags)
                if (IsAlbumArtName(element.Name))
                    element.Data = PictureAt(std::exchange(element.Value, {}).ToUInt64());
        }
        return tracks;
    }

    void Files(DiscMetadata &metadata)
    {
        // Reads up to the end of the record, so nothing else can be stored behind the files.
        while (!IsAtEnd()) {
            RippedFile file;
            file.TrackNumber = static_cast<int32_t>(Number());
            file.Path = PathFromOS(String());
            const XStr timeAndResult = Text();   // older records have no result
            const int64_t blank = timeAndResult.FindChar(L' ');
            // Positions count from 1, and 0 means that there is no blank. In "9/0 OK" it is at 4,
            // so Mid(5) is "OK" and Left(3) is "9/0". Only the first blank separates, so the
            // result may contain more of them.
            if (blank)
                file.Result = timeAndResult.Mid(blank + 1);
            const XStrList numbers(blank ? timeAndResult.Left(blank - 1) : timeAndResult, L"/");
            file.Time = numbers[0].ToUInt64();
            // The number of parts tells how much a record contains. Five parts are the time and
            // the first four audio values; what is absent keeps its default.
            if (numbers.Count() >= 5)
                file.Audio = {static_cast<int32_t>(numbers[1].ToInt64()),
                              static_cast<uint32_t>(numbers[2].ToUInt64()), numbers[3], numbers[4] == L"1"};
            if (numbers.Count() >= 6)   // older records don't have it
                file.Start = numbers[5].ToUInt64();
            file.WasKept = numbers.Count() >= 7 && numbers[6] == L"1";
            if (numbers.Count() >= 8)
                file.Audio.FileCRC = static_cast<uint32_t>(numbers[7].ToUInt64());
            file.Audio.IsWhole = numbers.Count() >= 9 && numbers[8] == L"1";
            file.Fields = Text();
            // Tells the kinds of entries apart: the special number carries the bar code in Fields,
            // a time other than 0 means ripped, and 0 with a result means missing.
            if (file.TrackNumber == BarCodeEntry)
                barCode_ = std::move(file.Fields);
            else if (file.Time != 0)
                metadata.RippedFiles.push_back(std::move(file));
            else if (file.Result)   // older records have entries without a time and a result
                metadata.MissingFiles.push_back(std::move(file));
        }
    }

private:
    using Bytes = std::span<const uint8_t>;

    std::string String()
    {
        const Bytes bytes = Block();
        return {bytes.begin(), bytes.end()};
    }

    // Returns the number of tracks if the disc has no such track.
    size_t TrackIndex()
    {
        // If there is no match, find returns the end, which becomes an index equal to the size.
        // Tracks tests for that.
        const auto track =
            std::ranges::find(disc_.Tracks, static_cast<int32_t>(Number()), &DiscRecord::Track::Number);
        return static_cast<size_t>(track - disc_.Tracks.begin());
    }

    Bytes Take(size_t size)
    {
        // Every read passes this check, so a damaged size, such as 500 with 20 bytes left, throws
        // instead of reaching beyond the record.
        if (size > rest_.size())
            throw KL::invalid_input();
        return std::exchange(rest_, rest_.subspan(size)).first(size);
    }

    Bytes Block() { return Take(Number()); }

    XMem PictureAt(uint64_t index) const
    {
        // The index comes from the record, possibly as text within a tag, so it may be out of
        // range if the record is damaged.
        if (index >= pictures_.size())
            throw KL::invalid_input();
        return {pictures_[index].begin(), pictures_[index].end()};
    }

    const DiscRecord &disc_;
    // This and the other spans point into the record, which must outlive the reader. The
    // constructor fills key_ by calling Block, which consumes rest_, so rest_ must stay declared
    // before key_.
    Bytes rest_;
    Bytes key_;
    XStr barCode_;
    std::vector<Bytes> pictures_;
};

DiscMetadata ReadMetadata(RecordReader &reader)
{
    DiscMetadata metadata;
    metadata.Source = reader.Text();
    metadata.TrackNumberOffset = static_cast<int32_t>(reader.Number());
    metadata.Candidates.FablewickAlbumArt = reader.Picture();
    metadata.Candidates.FWArtForAlbum = reader.Text();
    metadata.Tracks = reader.Tracks();
    for (const auto list : CandidateLists)
        metadata.Candidates.*list = reader.Tracks();
    // A record that ends after the tag lists counts as lacking nothing.
    const uint32_t lacking = reader.IsAtEnd() ? 0 : reader.Number();
    metadata.LacksCover = (lacking & CoverBit) != 0;
    metadata.LacksBestTitles = (lacking & BestTitlesBit) != 0;
    metadata.LacksLookup = (lacking & LookupBit) != 0;
    reader.Files(metadata);
    return metadata;
}

}   // namespace

XMem CacheKey(const DiscRecord &disc)
{
    const TOC toc = CopyTOCClamped(disc.TOCs.CDTocRawLBA);
    // The first track number takes one byte, and each track and the lead-out take five: 10 tracks
    // make 1 + 11 * 5 = 56 bytes.
    XMem key{toc.FirstTrack};
    const auto leadOut = static_cast<int>(TracksOf(toc).size());
    for (int i = 0; i <= leadOut; ++i) {
        key.push_back(i < leadOut && toc.Tracks[i].IsData());   // the other control bits depend on the drive
        AppendLittleEndian(key, toc.Tracks[i].GetAddress());
    }
    return key;
}

XMem EncodeCacheRecord(const DiscRecord &disc, const DiscMetadata &metadata)
{
    RecordWriter writer(disc);
    writer.Text(metadata.Source);
    // A negative offset is stored as its 32-bit pattern, -1 as 0xFFFFFFFF, and cast back when
    // read.
    writer.Number(static_cast<uint32_t>(metadata.TrackNumberOffset));
    writer.Picture(metadata.Candidates.FablewickAlbumArt);
    writer.Text(metadata.Candidates.FWArtForAlbum);
    writer.Tracks(metadata.Tracks);
    for (const auto list : CandidateLists)
        writer.Tracks(metadata.Candidates.*list);
    writer.Number((metadata.LacksCover ? CoverBit : 0) | (metadata.LacksBestTitles ? BestTitlesBit : 0) |
                  (metadata.LacksLookup ? LookupBit : 0));
    // Older versions ignore these two.
    if (!disc.UPC.IsEmpty())
        writer.Files({{BarCodeEntry, {}, 0, disc.UPC}});
    writer.Files(metadata.MissingFiles);
    writer.Files(metadata.RippedFiles);
    return writer.Finish();
}

std::optional<DiscMetadata> DecodeCacheRecord(const DiscRecord &disc, const XMem &record)
{
    try {
        RecordReader reader(disc, record);
        // The key is compared first, so a record of another disc is rejected before any tags are
        // parsed or pictures copied.
        return reader.IsOfDisc() ? std::optional(ReadMetadata(reader)) : std::nullopt;
    } catch (const KL::invalid_input &) {
        return std::nullopt;
    }
}

std::vector<RippedFile> DecodeRippedFiles(const XMem &record)
{
    try {
        // Without tracks, the reader skips the tags of every track. The key isn't compared either,
        // so a record of any disc will do.
        const DiscRecord anyDisc;
        RecordReader reader(anyDisc, record);
        return ReadMetadata(reader).RippedFiles;
    } catch (const KL::invalid_input &) {
        return {};
    }
}

XStr DecodeBarCode(const XMem &record)
{
    try {
        const DiscRecord anyDisc;
        RecordReader reader(anyDisc, record);
        // The result isn't needed, but the bar code stands among the files at the end, so all that
        // precedes it must be read.
        ReadMetadata(reader);
        return reader.BarCode();
    } catch (const KL::invalid_input &) {
        return {};
    }
}
