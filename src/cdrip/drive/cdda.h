#pragma once

#include "core/memory.h"
#include "platform/optical_drive.h"
#include "tags/cd_toc.h"

#include <array>
#include <optional>
#include <stdexcept>

// Ends the work on a track; the text is for the user.
struct RipError : std::runtime_error {
    explicit RipError(const XStr &text) : std::runtime_error(text.ToUTF8()) {}
};

// Frame addresses, without the end.
struct FrameRange {
    int32_t Start = 0;
    int32_t End = 0;

    int32_t Count() const { return std::max(End - Start, 0); }
    bool Contains(int32_t frame) const { return frame >= Start && frame < End; }
    bool operator==(const FrameRange &) const = default;
};

// The MMC commands that read an audio disc. For one thread. Each checks for an abort of that thread first,
// and throws RipError when the disc is gone, or no longer the expected one.
class clCDDA
{
public:
    static constexpr int32_t FramesPerCommand = 26;   // under 64 KiB, which every adapter can transfer
    using SubchannelQ = std::array<uint8_t, 16>;

    explicit clCDDA(const std::string &node) : device_(node) {}
    ~clCDDA() { SetSpeed(0); }

    const OpticalDrive &Device() const { return device_; }
    std::optional<XStr> ReadDeviceName();   // "VENDOR - MODEL"
    std::optional<TOC> ReadTOC();           // with frame addresses; as the drive tells it, unchecked
    XMem ReadFullTOC() { return ReadTable(2); }
    XMem ReadCDText() { return ReadTable(5); }
    XStr ReadUPC() { return ReadCode(2, 0, 13); }
    XStr ReadISRC(uint8_t track) { return ReadCode(3, track, 12); }

    // Throws unless this is the disc in the drive; later commands notice when it is exchanged.
    void ExpectDisc(const TOC &toc);
    void SetSpeed(int multiple);   // 0 is the fastest
    void UseSmallTransfers() { smallTransfers_ = true; }

    enum class ReadStatus { Done, Failed, Refused };
    // With c2Flags the drive is asked for its C2 error pointers, and each frame gets a flag.
    ReadStatus ReadFrames(FrameRange range, uint8_t *audio, bool *c2Flags = nullptr);
    std::vector<SubchannelQ> ReadSubchannelQ(FrameRange range);   // empty after a failure
    // Reads a frame, and tells whether that went too fast for the disc to have been touched.
    bool IsCached(int32_t frame);

private:
    ScsiResult Send(std::span<const uint8_t> command, std::span<uint8_t> answer);
    ScsiResult ReadCD(FrameRange range, uint8_t fields, uint8_t subchannel, std::span<uint8_t> answer);
    XMem ReadTable(uint8_t format);
    XStr ReadCode(uint8_t kind, uint8_t track, size_t length);

    OpticalDrive device_;
    std::optional<TOC> expected_;
    int speed_ = 0;
    bool smallTransfers_ = false;
    XMem transfer_;
};

bool IsSameTOC(const TOC &a, const TOC &b);
