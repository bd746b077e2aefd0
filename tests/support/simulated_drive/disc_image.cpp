/*
 * Presents a cue sheet and its audio file as a CD, with samples, Q subchannel and CD-Text. The
 * constructor passes the sheet line by line to ParseLine, which collects the tracks, and then
 * derives the lead-outs from them and the file size. The other methods look up frames in these
 * results and need at least one track. The file has no gaps between sessions, so the addresses of
 * later sessions are shifted by SessionGap for each session before them.
 */
#include "support/simulated_drive/disc_image.h"

#include "core/byte_order.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>

#include <fcntl.h>
#include <unistd.h>

namespace
{

constexpr int SessionGap = 11400;
constexpr size_t PackSize = 18, PackText = 12;

// The CRC of the Q subchannel and of CD-Text.
uint16_t InvertedCRC(const uint8_t *bytes, size_t count)
{
    // Bits shifted beyond the lower 16 do no harm: the test looks at bit 15, and the cast drops
    // them.
    unsigned crc = 0;
    for (size_t i = 0; i < count; ++i) {
        crc ^= bytes[i] << 8;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
    }
    return static_cast<uint16_t>(~crc);
}

// Appends 18 bytes: four of header, twelve of text padded with zeros, and the CRC of these 16. The
// sequence number follows from the size of packs, which must therefore hold nothing but whole
// packs. Positions above 15 are stored as 15.
void AddPack(XMem &packs, uint8_t type, int track, int position, std::string text)
{
    const size_t start = packs.size();
    text.resize(PackText);
    for (const int byte : {int{type}, track, static_cast<int>(start / PackSize), std::min(position, 15)})
        packs.push_back(static_cast<uint8_t>(byte));
    std::ranges::copy(text, std::back_inserter(packs));
    AppendBigEndian(packs, InvertedCRC(&packs[start], PackSize - 2), 2);
}

}   // namespace

// There are 75 frames in a second and 4500 in a minute, so 4651 becomes 1:02:01.
std::array<uint8_t, 3> ToMSF(int frames)
{
    return {static_cast<uint8_t>(frames / 4500), static_cast<uint8_t>(frames / 75 % 60),
            static_cast<uint8_t>(frames % 75)};
}

DiscImage::DiscImage(const std::string &folder, const std::string &sheet) : LeadOuts(1)
{
    std::istringstream lines(sheet);
    for (std::string line; std::getline(lines, line);)
        ParseLine(folder, line);
    const int shift = SessionGap * (Tracks.back().Session - 1);
    LeadOuts.back() = static_cast<int>(lseek(file_, 0, SEEK_END) / FrameBytes) + shift;
    // If session 2 starts at 01:00:00 in the sheet, its address is 4500 + 11400 = 15900, and the
    // first lead-out is at 4500.
    if (LeadOuts.size() > 1)
        LeadOuts[0] = std::ranges::find(Tracks, 2, &Track::Session)->GapStart - SessionGap;
}

DiscImage::~DiscImage()
{
    close(file_);
}

void DiscImage::ParseLine(const std::string &folder, const std::string &line)
{
    std::string keyword, value, rest;
    std::istringstream(line) >> keyword >> std::quoted(value) >> rest;
    // Lines before the first TRACK describe the album. The reference must not be used after Tracks
    // grows, since the track may have moved.
    Track &track = Tracks.empty() ? album_ : Tracks.back();
    const int session = static_cast<int>(LeadOuts.size());
    if (keyword == "FILE") {
        file_ = open((std::filesystem::path(folder) / value).c_str(), O_RDONLY | O_CLOEXEC);
    } else if (keyword == "CDTEXTFILE") {
        cdTextFile_ = std::filesystem::path(folder) / value;
    } else if (keyword == "CATALOG") {
        UPC = value;
    } else if (keyword == "REM" && value == "SESSION") {
        // The number of lead-outs doubles as the current session, so this line has to precede the
        // tracks of its session.
        LeadOuts.resize(std::stoi(rest));
    } else if (keyword == "TRACK") {
        Tracks.push_back({std::stoi(value), session, static_cast<uint8_t>(rest == "AUDIO" ? 0 : 4)});
    } else if (keyword == "INDEX") {
        // "03:20:15" is (3 * 60 + 20) * 75 + 15 = 15015, and in session 2 it is 26415.
        const int frame = (std::stoi(rest) * 60 + std::stoi(rest.substr(3))) * 75 +
                          std::stoi(rest.substr(6)) + SessionGap * (session - 1);
        if (track.GapStart < 0)
            track.GapStart = frame;
        // Index 0 sets just GapStart, so Indexes[0] is where index 1 begins.
        if (std::stoi(value) > 0)
            track.Indexes.push_back(frame);
    } else if (keyword == "FLAGS") {
        track.Control |= line.find("PRE") != line.npos;
    } else if (keyword == "ISRC" || keyword == "TITLE" || keyword == "PERFORMER") {
        (keyword == "ISRC" ? track.ISRC : keyword == "TITLE" ? track.Title : track.Performer) = value;
    }
}

const DiscImage::Track &DiscImage::TrackAt(int frame) const
{
    // The search skips the first track, so that frames before the second one, even negative ones,
    // give the first.
    return std::ranges::upper_bound(Tracks.begin() + 1, Tracks.end(), frame, {}, &Track::GapStart)[-1];
}

// Frames between two sessions belong to the last track before them but lie past its lead-out, so
// they don't count as recorded.
bool DiscImage::IsRecorded(int frame) const
{
    return frame >= 0 && frame < LeadOuts[TrackAt(frame).Session - 1];
}

void DiscImage::ReadAudio(int64_t firstSample, uint8_t *frame) const
{
    std::fill_n(frame, FrameBytes, 0);
    // A sample of both channels has 4 bytes. If firstSample is -10, the first 40 bytes stay zero
    // and reading begins at the start of the file. Nothing is read beyond the first session.
    const int64_t start = firstSample * 4, from = std::max<int64_t>(start, 0);
    const int64_t to = std::min(start + FrameBytes, int64_t{LeadOuts[0]} * FrameBytes);
    if (from < to && pread(file_, frame + (from - start), to - from, from) < 0)
        std::abort();
}

// IEC 60908. One in a hundred frames contains the UPC instead of its position, and another one the ISRC.
std::array<uint8_t, 16> DiscImage::SubchannelQ(int frame, bool inBCD) const
{
    const Track &track = TrackAt(frame);
    const auto code = [inBCD](int number) { return inBCD ? ToBCD(number) : static_cast<uint8_t>(number); };
    const bool isLeadOut = frame >= 0 && !IsRecorded(frame);
    // This counts the indexes already reached, which gives 0 in the gap before index 1.
    const auto index =
        static_cast<int>(std::ranges::upper_bound(track.Indexes, frame) - track.Indexes.begin());
    // The distance to index 1 counts down in the gap and up in the track. In the lead-out it
    // starts again from zero.
    const auto relative =
        ToMSF(std::abs(frame - (isLeadOut ? LeadOuts[track.Session - 1] : track.Indexes[0])));
    const auto absolute = ToMSF(frame + 150);
    std::array<uint8_t, 16> q = {static_cast<uint8_t>(track.Control << 4 | 1),
                                 isLeadOut ? uint8_t{0xAA} : code(track.Number),
                                 code(isLeadOut ? 1 : index),
                                 code(relative[0]),
                                 code(relative[1]),
                                 code(relative[2]),
                                 0,
                                 code(absolute[0]),
                                 code(absolute[1]),
                                 code(absolute[2])};
    // Negative frames have a remainder of zero or less, so they always keep their position.
    if (!UPC.empty() && frame % 100 == 37) {
        q = {static_cast<uint8_t>(track.Control << 4 | 2), 0, 0, 0, 0, 0, 0, 0, 0, q[9]};
        for (size_t i = 0; i < UPC.size(); ++i)
            q[1 + i / 2] |= (UPC[i] - '0') << (i % 2 ? 0 : 4);
    }
    if (track.ISRC.size() == 12 && frame % 100 == 87) {
        uint64_t bits = 0;   // five characters of six bits, two zero bits, seven digits
        // The sixth character, the first digit, is shifted by 6 instead of 4 to leave the two zero
        // bits. This makes 30 + 2 + 28 = 60 bits.
        for (size_t i = 0; i < track.ISRC.size(); ++i)
            bits = bits << (i <= 5 ? 6 : 4) | static_cast<uint64_t>(track.ISRC[i] - '0');
        q = {static_cast<uint8_t>(track.Control << 4 | 3), 0, 0, 0, 0, 0, 0, 0, 0, q[9]};
        // Shifting by 4 aligns the 60 bits to the top of 64, and the highest byte goes first.
        for (int i = 0; i < 8; ++i)
            q[1 + i] = static_cast<uint8_t>(bits << 4 >> (56 - 8 * i));
    }
    const uint16_t crc = InvertedCRC(q.data(), 10);
    q[10] = static_cast<uint8_t>(crc >> 8);
    q[11] = static_cast<uint8_t>(crc);
    return q;
}

void DiscImage::AddTextPacks(XMem &packs, uint8_t type, std::string Track::*text) const
{
    std::string all = album_.*text + '\0';
    for (const Track &track : Tracks)
        all += track.*text + '\0';
    for (size_t at = 0; at < all.size(); at += PackText) {
        // The zeros before a pack give the number of the text it continues, with 0 for the album.
        // If "Salt Almanac" fills the first pack, the second one still has number 0, at position
        // 12.
        const std::string before = all.substr(0, at);
        AddPack(packs, type, static_cast<int>(std::ranges::count(before, '\0')),
                static_cast<int>(at - (before.rfind('\0') + 1)), all.substr(at, PackText));
    }
}

XMem DiscImage::CDTextPacks() const
{
    // A readable CD-Text file is returned unchanged and takes precedence over the titles in the
    // sheet.
    if (std::ifstream file(cdTextFile_, std::ios::binary); file)
        return XMem(std::istreambuf_iterator<char>(file), {});
    XMem packs;
    if (album_.Title.empty())
        return packs;
    AddTextPacks(packs, 0x80, &Track::Title);
    const size_t titles = packs.size() / PackSize;
    AddTextPacks(packs, 0x81, &Track::Performer);
    const size_t texts = packs.size() / PackSize;
    std::string sizes(3 * PackText, '\0');
    // Bytes 4, 5 and 19 hold the number of packs of types 0x80, 0x81 and 0x8F. Byte 20 is the last
    // sequence number: after 5 text packs, the three size packs are 5 to 7, and texts + 2 is 7.
    const std::pair<size_t, size_t> fields[] = {
        {1, 1},  {2, Tracks.size()}, {4, titles},          {5, texts - titles},
        {19, 3}, {20, texts + 2},    {28, 9 /* English */}};
    for (const auto &[at, value] : fields)
        sizes[at] = static_cast<char>(value);
    for (int i = 0; i < 3; ++i)
        AddPack(packs, 0x8F, i, 0, sizes.substr(i * PackText, PackText));
    return packs;
}
