/*
 * Turns requests for the table of contents, codes, audio and subchannel data into SCSI commands
 * and converts the responses. Each command that reads goes through Send, which waits for a drive
 * that is spinning up and checks the disc again when it may have been exchanged. ExpectDisc sets
 * the disc for that check. Reads of frames share the buffer transfer_, so each one overwrites the
 * data of the one before.
 */
#include "cdrip/drive/cdda.h"

#include "core/byte_order.h"
#include "core/threads/waits.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

// SPC 4.5.6
enum SenseKey : uint8_t { NotReady = 2, IllegalRequest = 5, UnitAttention = 6 };
enum SenseCode : uint8_t { BecomingReady = 0x04, MediumNotPresent = 0x3A };

// MMC READ CD
constexpr uint8_t UserData = 0x10;
// Equal to FormattedQ, but not interchangeable: this bit belongs in byte 9 of the command,
// FormattedQ in byte 10.
constexpr uint8_t C2Pointers = 0x02;
constexpr uint8_t FormattedQ = 0x02;
// One bit for each byte of the frame: 2352 / 8 = 294.
constexpr size_t C2Bytes = CDBytesPerFrame / 8;

constexpr const wchar_t *DiscChanged = L"The disc in the drive has changed.";

XMem MakeReadTOC(uint8_t format, size_t length)
{
    // The zero in byte 1 asks for frame addresses instead of minutes, seconds and frames.
    XMem command = {0x43, 0, format, 0, 0, 0, 0};
    AppendBigEndian(command, length, 2);
    command.push_back(0);
    return command;
}

// Replaces control characters and brackets, because the name is shown and is enclosed in brackets.
XStr InquiryText(std::span<const uint8_t> field)
{
    XStr text;
    for (const uint8_t c : field)
        text += c < ' ' || c > '~' || c == '[' || c == ']' || c == '\\' ? L' ' : static_cast<wchar_t>(c);
    text.Trim();
    return text;
}

}   // namespace

bool IsSameTOC(const TOC &a, const TOC &b)
{
    // One more than the tracks, to include the lead-out. Discs that differ only in the length of
    // the last track are thus told apart. The track numbers are compared first, so the count taken
    // from a also suits b.
    const size_t count = TracksOf(a).size() + 1;
    return a.FirstTrack == b.FirstTrack && a.LastTrack == b.LastTrack &&
           std::ranges::equal(std::span(a.Tracks, count), std::span(b.Tracks, count), {},
                              &TOCTRACK::GetAddress, &TOCTRACK::GetAddress);
}

ScsiResult clCDDA::Send(std::span<const uint8_t> command, std::span<uint8_t> response)
{
    constexpr int maxRepeats = 3;
    constexpr double maxSpinUpSeconds = 30;
    const KL::stopwatch waiting;
    // Spinning up is limited by time and does not use up repeats. A unit attention is limited by
    // count, so that a command is sent at most four times because of it. Other failures are
    // returned to the caller.
    for (int repeats = 0;;) {
        KL::checkAbort();
        const ScsiResult result = device_.Send(command, response);
        const bool notReady = result.SenseKey == NotReady;
        if (result.DeviceGone || (notReady && result.SenseCode == MediumNotPresent))
            throw RipError(L"The disc is no longer in the drive.");
        if (notReady && result.SenseCode == BecomingReady && waiting.elapsed() < maxSpinUpSeconds) {
            KL::abortableSleep(0.1);
            continue;
        }
        if (result.SenseKey != UnitAttention || ++repeats > maxRepeats)
            return result;
        // The disc may have been exchanged: check it, then repeat the command.
        if (const std::optional<TOC> expected = expected_)
            ExpectDisc(*expected);
    }
}

void clCDDA::ExpectDisc(const TOC &toc)
{
    // ReadTOC also goes through Send, which would call this method again on a unit attention if a
    // disc were still expected. Because of this reset, toc must not refer to expected_ itself;
    // Send passes a copy.
    expected_.reset();
    const std::optional<TOC> present = ReadTOC();
    if (!present)
        throw RipError(L"Unable to read CD drive, audio cd in drive?");
    if (!IsSameTOC(*present, toc))
        throw RipError(DiscChanged);
    expected_ = toc;
}

void clCDDA::SetSpeed(int multiple)
{
    // Bypasses Send, so the call from the destructor neither checks for an abort nor throws
    // RipError there.
    if (std::exchange(speed_, multiple) != multiple)
        device_.SetSpeed(multiple);
}

std::optional<XStr> clCDDA::ReadDeviceName()
{
    std::array<uint8_t, 36> response = {};
    constexpr uint8_t inquiry[] = {0x12, 0, 0, 0, response.size(), 0};
    if (!Send(inquiry, response).Succeeded)
        return std::nullopt;
    return InquiryText(std::span(response).subspan(8, 8)) + L" - " +
           InquiryText(std::span(response).subspan(16, 16));
}

std::optional<TOC> clCDDA::ReadTOC()
{
    XMem response(sizeof(TOC));
    if (!Send(MakeReadTOC(0, response.size()), response).Succeeded)
        return std::nullopt;
    // The length field does not count its own two bytes: 10 tracks and the lead-out give 2 + 11 *
    // 8 = 90, so 92 bytes are kept.
    response.resize(std::min(response.size(), ReadBigEndian<size_t>(response.data(), 2) + 2));
    return TOCFromBytes(response);
}

// Reads the length first, because some drives fail when more is requested than they have. The length is made
// even, because some adapters can't transfer an odd number of bytes.
XMem clCDDA::ReadTable(uint8_t format)
{
    XMem response(4);
    if (!Send(MakeReadTOC(format, response.size()), response).Succeeded)
        return {};
    // 0xFFFE is the largest even number that fits the two length bytes of the command, so rounding
    // up can't overflow them.
    const size_t length = std::min<size_t>(ReadBigEndian(response.data(), 2) + 2, 0xFFFE);
    if (length <= response.size())
        return {};
    response.resize(length + length % 2);
    const ScsiResult result = Send(MakeReadTOC(format, response.size()), response);
    // Removes the padding byte and whatever the drive did not deliver. With a length of 97, 98
    // bytes are requested and at most 97 kept.
    response.resize(result.Succeeded ? std::min(length, result.Received) : 0);
    return response;
}

// MMC READ SUB-CHANNEL
XStr clCDDA::ReadCode(uint8_t kind, uint8_t track, size_t length)
{
    std::array<uint8_t, 24> response = {};
    const uint8_t command[] = {0x42, 0, 0x40, kind, 0, 0, track, 0, response.size(), 0};
    if (!Send(command, response).Succeeded || !(response[8] & 0x80))
        return {};
    const std::string code(&response[9], &response[9 + length]);
    // A code of zeros only counts as missing, even if the drive marks it as valid.
    const bool isValid = code.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ") == code.npos &&
                         code.find_first_not_of('0') != code.npos;
    return isValid ? XStr::FromAnsi(code) : XStr();
}

ScsiResult clCDDA::ReadCD(FrameRange range, uint8_t fields, uint8_t subchannel, std::span<uint8_t> response)
{
    // Makes the drive reject data sectors instead of delivering them as audio.
    constexpr uint8_t onlyAudioSectors = 0x04;
    XMem command = {0xBE, onlyAudioSectors};
    AppendBigEndian(command, static_cast<uint32_t>(range.Start));
    AppendBigEndian(command, static_cast<uint32_t>(range.Count()), 3);
    command.insert(command.end(), {fields, subchannel, 0});
    ScsiResult result = Send(command, response);
    // A short transfer counts as a failure, so callers never use stale bytes at the end of the
    // buffer.
    result.Succeeded = result.Succeeded && result.Received == response.size();
    return result;
}

clCDDA::ReadStatus clCDDA::ReadFrames(FrameRange range, uint8_t *audio, bool *c2Flags)
{
    // C2 data enlarges a frame to 2646 bytes: 24 frames take 63504 bytes, while 25 would exceed 64
    // KiB.
    const int32_t maxFrames = smallTransfers_ ? 2 : c2Flags ? 24 : FramesPerCommand;
    const size_t stride = CDBytesPerFrame + (c2Flags ? C2Bytes : 0);
    for (int32_t start = range.Start; start < range.End; start += maxFrames) {
        const FrameRange part{start, std::min(start + maxFrames, range.End)};
        transfer_.resize(part.Count() * stride);
        const ScsiResult result = ReadCD(part, UserData | (c2Flags ? C2Pointers : 0), 0, transfer_);
        // After a failure, the parts already read remain in audio and c2Flags, but the caller
        // isn't told how many.
        if (!result.Succeeded)
            return result.SenseKey == IllegalRequest ? ReadStatus::Refused : ReadStatus::Failed;
        for (auto frame = transfer_.begin(); frame != transfer_.end(); frame += stride) {
            audio = std::copy_n(frame, CDBytesPerFrame, audio);
            if (c2Flags)
                *c2Flags++ = std::any_of(frame + CDBytesPerFrame, frame + stride, std::identity());
        }
    }
    return ReadStatus::Done;
}

std::vector<clCDDA::SubchannelQ> clCDDA::ReadSubchannelQ(FrameRange range)
{
    constexpr size_t stride = CDBytesPerFrame + sizeof(SubchannelQ);
    // The range is not split here, so the caller must keep it small: 26 frames take 26 * 2368 =
    // 61568 bytes. The audio is transferred too, but dropped.
    transfer_.resize(range.Count() * stride);
    if (!ReadCD(range, UserData, FormattedQ, transfer_).Succeeded)
        return {};
    std::vector<SubchannelQ> frames(range.Count());
    for (size_t i = 0; i < frames.size(); ++i)
        std::memcpy(frames[i].data(), &transfer_[i * stride + CDBytesPerFrame], sizeof(SubchannelQ));
    return frames;
}

// No drive can seek and wait for the rotation of the disc in less than minSeekMs.
bool clCDDA::IsCached(int32_t frame)
{
    constexpr double minSeekMs = 6;
    transfer_.resize(CDBytesPerFrame);
    const ScsiResult result = ReadCD({frame, frame + 1}, UserData, 0, transfer_);
    // A failed read counts as not cached. Send returns the result of the last attempt only, so its
    // waits between attempts are not included in the time.
    return result.Succeeded && result.Milliseconds < minSeekMs;
}
