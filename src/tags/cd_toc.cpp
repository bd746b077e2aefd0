/*
 * Converts a CD's table of contents between the binary form of the drive, the text form in tags
 * and the CDDB disc id. Addresses in the binary form count from block 0, while the text and the id
 * include the 150 frames of the lead-in, so writing these adds them and parsing subtracts them.
 * Entries are found by position, with the lead-out right after the last track. The text and the id
 * are made from a clamped copy, as a stored table may hold track numbers out of range.
 */
#include "tags/cd_toc.h"

#include "core/byte_order.h"
#include "core/text/string_list.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

// Address 0 with the lead-in is frame 150, which gives 00:02:00.
CDTime LBAToMSF(int32_t address, bool addLeadIn)
{
    const int32_t frames = address + (addLeadIn ? CDLeadInFrames : 0);
    const int32_t seconds = frames / CDFramesPerSecond;
    return {seconds / 60, seconds % 60, frames % CDFramesPerSecond};
}

int32_t MSFToLBA(const CDTime &time, bool subtractLeadIn)
{
    const int32_t frames = (time.Minutes * 60 + time.Seconds) * CDFramesPerSecond + time.Frames;
    return std::max(frames - (subtractLeadIn ? CDLeadInFrames : 0), 0);
}

uint32_t TOCTRACK::GetAddress() const
{
    return ReadBigEndian(Address);
}

void TOCTRACK::SetAddress(int32_t address)
{
    for (int i = 0; i < 4; i++)
        Address[i] = static_cast<uint8_t>(address >> 8 * (3 - i));
}

void TOCTRACK::SetTime(const CDTime &time)
{
    // The bytes are an unused one, then minutes, seconds and frames, so 03:25:10 is stored as 0,
    // 3, 25, 10.
    SetAddress((time.Minutes & 0xFF) << 16 | time.Seconds << 8 | time.Frames);
}

static TOCTRACK MakeTrack(uint8_t number, bool data, std::wstring_view start)
{
    // Hexadecimal 96 is frame 150 and gives address 0. A smaller start wraps around, and adding
    // the lead-in again restores it.
    const auto frame = static_cast<uint32_t>(XStr(start).HexToUInt64()) - CDLeadInFrames;
    TOCTRACK track{0, static_cast<uint8_t>(data ? 4 : 0), number, 0, {}};
    track.SetAddress(static_cast<int32_t>(frame));
    return track;
}

TOC CopyTOCClamped(const TOC &toc)
{
    TOC copy = toc;
    copy.LastTrack = std::min<uint8_t>(copy.LastTrack, 99);
    copy.FirstTrack = std::min(copy.FirstTrack, copy.LastTrack);
    return copy;
}

// Some programs store the text format in UTF-16. The length at the start of the other one begins with 3 at
// most.
TOC TOCFromBytes(const XMem &bytes)
{
    if (!bytes.empty() && bytes[0] >= '0') {
        std::u16string text;
        for (size_t i = 0; i + 2 <= bytes.size(); i += 2)
            text += static_cast<char16_t>(bytes[i] | bytes[i + 1] << 8);
        return ParseCDTOCString(XStr::FromUTF16(text));
    }
    TOC toc{};
    std::memcpy(&toc, bytes.data(), std::min(bytes.size(), sizeof toc));
    return toc;
}

XMem TOCToBytes(const TOC &toc)
{
    // One entry more than there are tracks, for the lead-out: tracks 1 to 12 need 13 entries, so 4
    // + 13 * 8 = 108 bytes.
    const int tracks = std::clamp(toc.LastTrack - toc.FirstTrack + 2, 1, 100);
    const auto *bytes = reinterpret_cast<const uint8_t *>(&toc);
    return XMem(bytes, bytes + offsetof(TOC, Tracks) + tracks * sizeof(TOCTRACK));
}

std::span<const TOCTRACK> TracksOf(const TOC &toc)
{
    // A last track of 0 marks an empty table, which would otherwise count as one track.
    const int count = toc.LastTrack == 0 ? 0 : std::clamp(toc.LastTrack - toc.FirstTrack + 1, 0, 99);
    return {toc.Tracks, static_cast<size_t>(count)};
}

int CountAudioTracks(const TOC &toc)
{
    return static_cast<int>(std::ranges::count(TracksOf(toc), false, &TOCTRACK::IsData));
}

bool TOCIsEnhancedCD(const TOC &toc)
{
    const auto tracks = TracksOf(toc);
    return tracks.size() > 1 && tracks.back().IsData() && CountAudioTracks(toc) + 1 == std::ssize(tracks);
}

// The highest byte is the digit sum of the start times in seconds, modulo 255. Then come 16 bits
// for the playing time and 8 for the number of tracks. One track at address 0 with the lead-out at
// 15000 starts at second 2 and ends at 202, which gives 0200C801.
uint32_t ComputeCDDBDiscId(const TOC &source)
{
    const TOC toc = CopyTOCClamped(source);
    const std::span<const TOCTRACK> tracks = TracksOf(toc);
    const auto secondsAt = [&toc](size_t index) {
        return (toc.Tracks[index].GetAddress() + CDLeadInFrames) / CDFramesPerSecond;
    };
    uint32_t digitSum = 0;
    for (size_t i = 0; i < tracks.size(); ++i)
        for (uint32_t seconds = secondsAt(i); seconds > 0; seconds /= 10)
            digitSum += seconds % 10;
    const uint32_t length = secondsAt(tracks.size()) - secondsAt(0);
    return digitSum % 255 << 24 | (length & 0xFFFF) << 8 | static_cast<uint32_t>(tracks.size());
}

XStr MakeCDTOCString(const TOC &source)
{
    const TOC toc = CopyTOCClamped(source);
    if (toc.LastTrack == 0)
        return {};
    int audioTracks = 0;
    XStr starts, leadingData;
    for (size_t i = 0; i < std::size(toc.Tracks); i++) {
        const TOCTRACK &track = toc.Tracks[i];
        const XStr start = XStr::Hex64(track.GetAddress() + CDLeadInFrames);
        // A data track at the start is held back for the end of the text, where the parser
        // recognizes it by the X.
        if (track.IsData() && track.TrackNumber == toc.FirstTrack)
            leadingData = L"+X" + start;
        else
            starts += L"+" + start;
        audioTracks += !track.IsData() && track.TrackNumber >= toc.FirstTrack;
        if (track.TrackNumber != toc.LastTrack)
            continue;
        if (i + 1 < std::size(toc.Tracks))
            starts += L"+" + XStr::Hex64(toc.Tracks[i + 1].GetAddress() + CDLeadInFrames);
        break;
    }
    return XStr::Hex64(audioTracks) + starts + leadingData;
}

// In 1+96+3B2E+75C6, track 1 is audio, track 2 is data since only one audio track is announced,
// and the last field is the lead-out.
TOC ParseCDTOCString(std::wstring_view text)
{
    TOC toc{};
    XStrList fields(text, L"+");
    const auto audioTracks = fields.IsEmpty() ? 0 : fields[0].HexToUInt64();
    if (!fields.IsEmpty())
        fields.RemoveAt(0);
    size_t count = 0;
    const auto add = [&](bool data, std::wstring_view start, bool leadOut = false) {
        if (count == std::size(toc.Tracks))
            return;
        const auto number = static_cast<uint8_t>(leadOut ? TOCTRACK::LeadOut : count + 1);
        toc.Tracks[count++] = MakeTrack(number, data, start);
        toc.LastTrack += !leadOut;
    };
    // Added before the others, so that the data track gets number 1 and the audio tracks follow
    // it.
    if (!fields.IsEmpty() && fields[fields.Count() - 1].StartsWith(L"X")) {
        add(true, fields[fields.Count() - 1].Mid(2));
        fields.RemoveAt(fields.Count() - 1);
    }
    for (size_t i = 0; i < fields.Count(); i++)
        add(i >= audioTracks && i + 1 < fields.Count(), fields[i], i + 1 == fields.Count());
    toc.FirstTrack = toc.LastTrack > 0;
    const size_t length = 2 + sizeof(TOCTRACK) * count;
    toc.TOCLength[0] = static_cast<uint8_t>(length >> 8);
    toc.TOCLength[1] = static_cast<uint8_t>(length);
    return toc;
}

std::vector<CDIndex> ParseCDIndexes(std::wstring_view text)
{
    const XStrList fields(text, L":");
    std::vector<CDIndex> indexes;
    for (size_t i = 2; i < fields.Count(); i++)
        if (const XStrList parts(fields[i], L","); parts.Count() == 2)
            indexes.push_back({parts[0].Mid(2).ToInt64(), parts[1].ToInt64()});
    return indexes;
}
