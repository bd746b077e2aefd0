/*
 * Fills the list of chapters from two places: a "chpl" box in "udta", and the samples of a track
 * that another track names as its chapter track. ParseChapterList replaces the list it is given,
 * while ReadChapterTrack compares its result with file.Chapters, so the box has to be parsed first
 * for that comparison to count. Both stop at 1024 chapters, whatever number the file claims.
 */
#include "tags/mp4/chapters.h"

#include <algorithm>

namespace lib4pm
{

constexpr size_t MaxChapters = 1024;

void ParseChapterList(file_reader &reader, const Box &udta, std::vector<Chapter> &chapters)
{
    parse_with(reader, udta, [&](const Box &box) {
        if (box.Type != "chpl"_box)
            return;
        const XMem payload = reader.Load(box.PayloadStart(), box.PayloadSize());
        stream_reader_mem fields(payload);
        const uint8_t version = fields.ReadU8();
        fields.Skip(4);
        const uint32_t count = fields.ReadU32BE();
        // Both checks come before the clear, so a box with a higher version or without entries
        // leaves the chapters found earlier in place.
        if (version > 1 || count == 0)
            return;
        chapters.clear();
        while (chapters.size() < std::min<size_t>(count, MaxChapters)) {
            const uint64_t start = fields.ReadNumber(version == 1 ? 8 : 4);
            chapters.push_back({start, XStr::FromUTF8(AsText(fields.ReadBytes(fields.ReadU8())))});
        }
    });
}

// A title consists of its length and the text, in UTF-8, or in UTF-16 with a byte order mark.
static XStr ReadTitle(file_reader &reader, const SampleInfo &sample)
{
    // The length field can't announce more than 65535 bytes, so of a larger sample at most 65537
    // bytes are loaded.
    const XMem bytes = reader.Load(sample.Offset, std::min<uint32_t>(sample.Size, 2 + UINT16_MAX));
    stream_reader_mem fields(bytes);
    const ByteView text = fields.ReadBytes(fields.ReadU16BE());
    if (text.size() >= 2 && text[0] == 0xFE && text[1] == 0xFF)
        return TextFromUTF16BE(text.subspan(2));
    if (text.size() >= 2 && text[0] == 0xFF && text[1] == 0xFE) {
        // In little-endian text the bytes 41 00 become 00 41. An odd last byte has no partner and
        // keeps its place.
        XMem swapped(text.begin() + 2, text.end());
        for (size_t index = 0; index + 1 < swapped.size(); index += 2)
            std::swap(swapped[index], swapped[index + 1]);
        return TextFromUTF16BE(swapped);
    }
    return XStr::FromUTF8(AsText(text));
}

static std::vector<Chapter> ReadChapters(file_reader &reader, const mp4track &track)
{
    std::vector<Chapter> chapters;
    const uint64_t count = std::min<uint64_t>(track.SampleCount, MaxChapters);
    for (uint64_t index = 0; index < count; ++index) {
        // This stays outside the inner try: without a position there is no chapter, so an
        // exception here gives up the track and ReadChapterTrack tries the next one.
        const SampleInfo sample = track.GetSampleInfo(index);
        Chapter chapter{ConvertTime(sample.Time, track.TimeScale, HundredNanoseconds), {}};
        try {
            chapter.Title = ReadTitle(reader, sample);
        } catch (const exception &) {
            // A chapter without a readable title still has its position.
        }
        chapters.push_back(std::move(chapter));
    }
    return chapters;
}

void ReadChapterTrack(file_reader &reader, mp4file &file)
{
    for (const mp4track &track : file.Tracks) {
        if (!track.ChapterTrack)
            continue;
        const auto titles = std::ranges::find(file.Tracks, track.ChapterTrack, &mp4track::Id);
        if (titles == file.Tracks.end())
            continue;
        try {
            std::vector<Chapter> chapters = ReadChapters(reader, *titles);
            // With equal counts the track wins. The search ends here even if the older list is
            // kept.
            if (chapters.size() >= file.Chapters.size())
                file.Chapters = std::move(chapters);
            return;
        } catch (const exception &) {
            // Another track may have readable chapters.
        }
    }
}

}   // namespace lib4pm
