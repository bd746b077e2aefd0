/*
 * Simulates a CD drive at the level of MMC command blocks. Callers run Refresh to load the options
 * and the disc from text files, then Execute for a command, and they must serialize these calls
 * because nothing here locks. Dispatch picks a handler, which returns data or one of the constant
 * error responses. Table and code queries are answered from the parsed sheet, while ReadCD gets
 * audio from the mechanism, which also leaves seek and transfer times for Execute to collect.
 */
#include "support/simulated_drive/drive.h"

#include "core/byte_order.h"

#include <algorithm>
#include <fstream>
#include <span>
#include <utility>

namespace
{

using Response = Drive::Response;

const Response NoDisc{{}, 2, 0x3A};
const Response MediumError{{}, 3, 0x11};
const Response UnknownCommand{{}, 5, 0x20};
const Response OutOfRange{{}, 5, 0x21};
const Response InvalidField{{}, 5, 0x24};
const Response RemovalPrevented{{}, 5, 0x53};
const Response WrongKindOfTrack{{}, 5, 0x64};
const Response DiscMayHaveChanged{{}, 6, 0x28};

enum Command : uint8_t {
    TestUnitReady = 0x00,
    InquiryCommand = 0x12,
    StartStopUnit = 0x1B,
    PreventAllowRemoval = 0x1E,
    ReadSubChannelCommand = 0x42,
    ReadTOCCommand = 0x43,
    ModeSense10 = 0x5A,
    SetCDSpeed = 0xBB,
    ReadCDCommand = 0xBE,
};

// A missing file gives nullopt and an empty one an empty string. Refresh needs the difference,
// because the mere existence of the .drive file means that the drive is connected.
std::optional<std::string> ReadText(const std::string &path)
{
    std::ifstream file(path);
    return file ? std::optional(std::string(std::istreambuf_iterator<char>(file), {})) : std::nullopt;
}

template <class Bytes>
void Append(XMem &to, const Bytes &bytes)
{
    std::ranges::copy(bytes, std::back_inserter(to));
}

void AppendNumbers(XMem &to, std::initializer_list<int> numbers)
{
    for (const int number : numbers)
        to.push_back(static_cast<uint8_t>(number));
}

// Puts the 16-bit number of bytes before the data.
Response WithLength(const XMem &bytes)
{
    // The length leaves out its own two bytes and is set before TruncateTo cuts the response. So a
    // host that asks for 4 bytes of a 28-byte table still reads 26 and learns how much to request.
    Response response;
    AppendBigEndian(response.Bytes, bytes.size(), 2);
    Append(response.Bytes, bytes);
    return response;
}

Response TruncateTo(Response response, size_t allocationLength)
{
    response.Bytes.resize(std::min(response.Bytes.size(), allocationLength));
    return response;
}

}   // namespace

bool Drive::Refresh()
{
    const std::optional<std::string> options = ReadText(path_ + ".drive");
    options_ = DriveOptions(options.value_or(""));
    // Only the text of the sheet is compared, so a change of the BIN file alone is not a new disc.
    // A missing sheet and an empty one both mean no disc.
    if (std::string sheet = ReadText(path_ + ".cue").value_or(""); sheet != sheet_) {
        sheet_ = std::move(sheet);
        disc_.reset();
        if (!sheet_.empty())
            disc_.emplace(folder_, sheet_);
        mechanism_.OnDiscChanged();
        // wasRefreshed_ is still false in the first refresh, so a disc that was there from the
        // start is not reported as a change.
        MediaChanged = hasUnitAttention_ = wasRefreshed_;
        IsDoorLocked = true;
    }
    wasRefreshed_ = true;
    return options.has_value();
}

// Renames the sheet, so the disc disappears at the next Refresh, which also locks the door again.
// Without a disc, it succeeds even when the door is locked.
bool Drive::Eject()
{
    if (!IsDoorLocked)
        std::rename((path_ + ".cue").c_str(), (path_ + ".cue.ejected").c_str());
    return !IsDoorLocked || !disc_;
}

bool Drive::IsHeld(std::span<const uint8_t> command) const
{
    // Only the start address counts, so a read that begins before a held range and runs into it is
    // not held.
    return command[0] == ReadCDCommand && options_.ContainsFrame("hold", ReadBigEndian<int32_t>(&command[2]));
}

Response Drive::Execute(std::span<const uint8_t> command)
{
    using namespace std::chrono;
    // Damage can replace the whole response, including its time, so the time must be set
    // afterwards.
    Response response = Dispatch(command);
    if (options_.Number("random"))
        Damage(response);
    const double waitingMs = std::exchange(mechanism_.SeekMs, 0) + options_.Number("command_ms");
    response.Milliseconds = waitingMs + std::exchange(mechanism_.TransferMs, 0);
    // During a sequential read, a drive reads a little ahead when the host pauses.
    const auto start = std::max(BusyUntil, steady_clock::now() - milliseconds(waitingMs > 0 ? 0 : 50));
    // At speed=10, 27 frames take 36 ms. If the host paused for 30 ms after BusyUntil, a
    // sequential read counts from BusyUntil and ends 6 ms from now. After a seek it counts from
    // now.
    BusyUntil = start + duration_cast<nanoseconds>(duration<double, std::milli>(response.Milliseconds));
    return response;
}

Response Drive::Dispatch(std::span<const uint8_t> command)
{
    // The handlers read fixed offsets up to byte 10 whatever the length of the command, so short
    // commands must be padded before they get here.
    const size_t length = ReadBigEndian(&command[7], 2);
    switch (command[0]) {
    case InquiryCommand:
        return TruncateTo(Inquiry(), command[4]);
    case ModeSense10:
        return TruncateTo(ModeSense(command[2] & 0x3F), length);
    case PreventAllowRemoval:
        IsDoorLocked = command[4] & 1;
        return {};
    case StartStopUnit:
        // The value 2 asks to eject. Other values, such as loading the disc, succeed without any
        // effect.
        return (command[4] & 3) != 2 || Eject() ? Response() : RemovalPrevented;
    case SetCDSpeed:
        return {};
    }
    if (!disc_)
        return NoDisc;
    // The first command that needs the disc after a change is not carried out but answered with
    // this error, once. The host must send it again.
    if (std::exchange(hasUnitAttention_, false))
        return DiscMayHaveChanged;
    switch (command[0]) {
    case TestUnitReady:
        return {};
    case ReadTOCCommand:
        return TruncateTo(ReadTOC(command), length);
    case ReadSubChannelCommand:
        return TruncateTo(ReadSubChannel(command[3], command[6]), length);
    case ReadCDCommand:
        return ReadCD(command);
    }
    return UnknownCommand;
}

Response Drive::Inquiry() const
{
    // Byte 4 counts the bytes after it: 36 in all, less 5, is 31. The model is padded or cut to 16
    // characters to keep that total.
    Response response{{5, 0x80, 0, 0x32, 31, 0, 0, 0}};
    std::string model = options_.Text("model", "CD-ROM");
    model.resize(16, ' ');
    Append(response.Bytes, "SIMULATE" + model + "1.00");
    return response;
}

// Returns the capabilities: the drive reads audio accurately, and supports C2 pointers, ISRC and UPC.
Response Drive::ModeSense(uint8_t page) const
{
    XMem bytes = {0,    0,    0,    0,    0,    0, 0x2A, 20, 0x03, 0,    0x71,
                  0x73, 0x29, 0x03, 0x1B, 0x90, 1, 0,    8,  0,    0x1B, 0x90};
    // The list ends after 22 bytes. Zeros fill the page up to the 20 bytes that it announces after
    // its own two.
    bytes.resize(6 + 22);
    return page == 0x2A || page == 0x3F ? WithLength(bytes) : InvalidField;
}

Response Drive::ReadTOC(std::span<const uint8_t> command) const
{
    const std::vector<DiscImage::Track> &tracks = disc_->Tracks;
    XMem bytes;
    // Bit 1 of command[1] asks for a time instead of an address. Times start 150 frames earlier,
    // so address 0 becomes 00:02:00.
    const auto addEntry = [&](const DiscImage::Track &track, int number, int frame) {
        AppendNumbers(bytes, {0, 0x10 | track.Control, number, 0});
        const auto time = ToMSF(frame + 150);
        AppendBigEndian(bytes, command[1] & 2 ? ReadBigEndian(time.data(), 3) : frame);
    };
    // The format can also stand in the top two bits of byte 9, which count only when the field in
    // byte 2 is zero.
    switch (command[2] & 0x0F ? command[2] & 0x0F : command[9] >> 6) {
    case 0:
        AppendNumbers(bytes, {tracks.front().Number, tracks.back().Number});
        for (const DiscImage::Track &track : tracks)
            if (track.Number >= command[6])
                addEntry(track, track.Number, track.Indexes[0]);
        addEntry(tracks.back(), 0xAA, disc_->LeadOuts.back());
        return WithLength(bytes);
    case 1: {
        const auto first = std::ranges::find(tracks, tracks.back().Session, &DiscImage::Track::Session);
        AppendNumbers(bytes, {1, first->Session});
        addEntry(*first, first->Number, first->Indexes[0]);
        return WithLength(bytes);
    }
    case 2:
        return WithLength(FullTOC());
    case 5:
        bytes = {0, 0};
        Append(bytes, disc_->CDTextPacks());
        return WithLength(bytes);
    }
    return InvalidField;
}

// Lists three special points for each session (first track, last track, lead-out) and then its
// tracks. The binary searches need Tracks sorted by session, and each session needs at least one
// track and an entry in LeadOuts.
XMem Drive::FullTOC() const
{
    XMem bytes;
    const int sessions = disc_->Tracks.back().Session;
    AppendNumbers(bytes, {1, sessions});
    for (int session = 1; session <= sessions; ++session) {
        const std::span tracks(
            std::ranges::lower_bound(disc_->Tracks, session, {}, &DiscImage::Track::Session),
            std::ranges::upper_bound(disc_->Tracks, session, {}, &DiscImage::Track::Session));
        const auto addEntry = [&](const DiscImage::Track &track, int point, std::array<uint8_t, 3> time) {
            AppendNumbers(bytes, {session, 0x10 | track.Control, 0, point, 0, 0, 0, 0});
            Append(bytes, time);
        };
        addEntry(tracks.front(), 0xA0, {static_cast<uint8_t>(tracks.front().Number), 0, 0});
        addEntry(tracks.back(), 0xA1, {static_cast<uint8_t>(tracks.back().Number), 0, 0});
        addEntry(tracks.back(), 0xA2, ToMSF(disc_->LeadOuts[session - 1] + 150));
        for (const DiscImage::Track &track : tracks)
            addEntry(track, track.Number, ToMSF(track.Indexes[0] + 150));
    }
    return bytes;
}

Response Drive::ReadSubChannel(uint8_t kind, uint8_t number) const
{
    const auto track = std::ranges::find(disc_->Tracks, number, &DiscImage::Track::Number);
    // Kind 2 asks for the UPC and kind 3 for the ISRC of a track. Only kind 3 dereferences track,
    // so an unknown number is an error just there.
    if (kind != 2 && (kind != 3 || track == disc_->Tracks.end()))
        return InvalidField;
    const std::string &code = kind == 2 ? disc_->UPC : track->ISRC;
    Response response;
    AppendNumbers(response.Bytes, {0, 0x15, 0, 20, kind, kind == 3 ? 0x30 : 0, kind == 3 ? number : 0, 0,
                                   code.empty() ? 0 : 0x80});
    Append(response.Bytes, code);
    response.Bytes.resize(24);
    return response;
}

static auto SubchannelQ(const DiscImage &disc, const DriveOptions &options, int frame)
{
    const bool inBCD = options.Text("q") != "binary";
    frame += options.Number("q_skew");
    auto q = disc.SubchannelQ(frame, inBCD);
    // With q_early_tracks=2, a frame two before a new track already carries the new number but
    // keeps its own times. Entries of other modes, such as UPC and ISRC, stay unchanged.
    const auto later = disc.SubchannelQ(frame + options.Number("q_early_tracks"), inBCD);
    if ((q[0] & 0x0F) == 1 && (later[0] & 0x0F) == 1)
        std::copy_n(later.begin(), 3, q.begin());   // control, track and index
    return q;
}

// Appends audio, C2 bits and Q for each frame as requested, with all three 2352 + 294 + 16 = 2662
// bytes. An error in one frame drops the bytes of the frames before it.
Response Drive::ReadCD(std::span<const uint8_t> command)
{
    const auto start = ReadBigEndian<int32_t>(&command[2]), count = ReadBigEndian<int32_t>(&command[6], 3);
    const bool wantsAudio = command[9] & 0x10, wantsC2 = command[9] & 0x06, wantsQ = command[10] == 2;
    const std::string c2 = options_.Text("c2"), q = options_.Text("q");
    if ((wantsC2 && c2 == "refuses") || (command[10] != 0 && (!wantsQ || q == "none")) || count > 1000)
        return InvalidField;
    const int overRead = options_.Number("overread") ? 100 : 0;
    Response response;
    // The 64-bit counter keeps the end from overflowing when start is close to the largest int.
    for (int64_t at = start; at < int64_t{start} + count; ++at) {
        const auto frame = static_cast<int>(at);
        // Recorded frames can be read in any session. For others the limits are 0 and the lead-out
        // of the first session, each widened by 100 frames with overread.
        if (!disc_->IsRecorded(frame) && (frame < -overRead || frame >= disc_->LeadOuts[0] + overRead))
            return OutOfRange;
        if (disc_->TrackAt(frame).IsData() && (command[1] >> 2 & 7) == 1)
            return WrongKindOfTrack;
        uint8_t audio[FrameBytes];
        const Mechanism::Outcome outcome = mechanism_.Read(*disc_, options_, frame, audio);
        if (outcome == Mechanism::Outcome::Unreadable)
            return MediumError;
        response.Bytes.insert(response.Bytes.end(), audio, audio + (wantsAudio ? FrameBytes : 0));
        if (wantsC2) {
            response.Bytes.resize(response.Bytes.size() + FrameBytes / 8);
            // Of the 294 bytes, one bit for each audio byte, only the last bit is set. It tells
            // that the frame is wrong, not where.
            response.Bytes.back() = outcome == Mechanism::Outcome::Wrong && c2 == "reports";
        }
        if (wantsQ)
            Append(response.Bytes, SubchannelQ(*disc_, options_, frame));
    }
    return response;
}

// Mostly changes only a few bytes, because readers reject random data early.
void Drive::Damage(Response &response)
{
    // The counter gives each response its own seed, so the same commands in the same order are
    // damaged in the same way again.
    std::mt19937 random(options_.Number("random") * 100003u + damagedResponses_++);
    // Kind 0 becomes a random sense, 1 is shortened, 2 is filled with random bytes, and 3 to 7 get
    // one new byte among the last 64. The other half stays as it is.
    const unsigned kind = random() % 16;
    if (kind == 0)
        response = {{}, static_cast<uint8_t>(random() % 16), static_cast<uint8_t>(random())};
    else if (kind == 1)
        response.Bytes.resize(random() % (response.Bytes.size() + 1));
    else if (kind == 2)
        std::ranges::generate(response.Bytes, [&] { return static_cast<uint8_t>(random()); });
    else if (kind < 8 && !response.Bytes.empty())
        response.Bytes[response.Bytes.size() - 1 - random() % std::min<size_t>(response.Bytes.size(), 64)] =
            static_cast<uint8_t>(random());
}
