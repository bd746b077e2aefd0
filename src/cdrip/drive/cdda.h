#pragma once

#include "core/memory.h"
#include "platform/optical_drive.h"
#include "tags/cd_toc.h"

#include <array>
#include <optional>
#include <stdexcept>

// The track or disc cannot be read. The text is shown to the user.
struct RipError : std::runtime_error {
    explicit RipError(const XStr &text) : std::runtime_error(text.ToUTF8()) {}
};

// A range of frame addresses that does not include End.
struct FrameRange {
    int32_t Start = 0;
    int32_t End = 0;

    int32_t Count() const { return std::max(End - Start, 0); }
    bool Contains(int32_t frame) const { return frame >= Start && frame < End; }
    bool operator==(const FrameRange &) const = default;
};

// The MMC commands that read an audio disc. An object belongs to one thread. Each command first checks
// whether that thread is to abort, and throws RipError when the disc was removed or is not the expected one.
class clCDDA
{
public:
    static constexpr int32_t FramesPerCommand = 26;   // under 64 KiB, which every adapter can transfer
    using SubchannelQ = std::array<uint8_t, 16>;

    explicit clCDDA(const std::string &node) : device_(node) {}
    ~clCDDA() { SetSpeed(0); }

    const OpticalDrive &Device() const { return device_; }
    std::optional<XStr> ReadDeviceName();   // "VENDOR - MODEL"
    std::optional<TOC> ReadTOC();           // with frame addresses, exactly as the drive reports it
    XMem ReadFullTOC() { return ReadTable(2); }
    XMem ReadCDText() { return ReadTable(5); }
    XStr ReadUPC() { return ReadCode(2, 0, 13); }
    XStr ReadISRC(uint8_t track) { return ReadCode(3, track, 12); }

    // Throws RipError unless this disc is in the drive. Later commands throw when it was exchanged.
    void ExpectDisc(const TOC &toc);
    void SetSpeed(int multiple);   // 0 is the fastest
    void UseSmallTransfers() { smallTransfers_ = true; }

    enum class ReadStatus { Done, Failed, Refused };
    // With c2Flags, the drive also reports C2 errors. The flags say which frames had any.
    ReadStatus ReadFrames(FrameRange range, uint8_t *audio, bool *c2Flags = nullptr);
    std::vector<SubchannelQ> ReadSubchannelQ(FrameRange range);   // empty after a failure
    // Reads a frame. Returns true if that was so fast that it must have come from the drive's cache.
    bool IsCached(int32_t frame);

private:
    ScsiResult Send(std::span<const uint8_t> command, std::span<uint8_t> response);
    ScsiResult ReadCD(FrameRange range, uint8_t fields, uint8_t subchannel, std::span<uint8_t> response);
    XMem ReadTable(uint8_t format);
    XStr ReadCode(uint8_t kind, uint8_t track, size_t length);

    OpticalDrive device_;
    std::optional<TOC> expected_;
    int speed_ = 0;
    bool smallTransfers_ = false;
    XMem transfer_;
};

bool IsSameTOC(const TOC &a, const TOC &b);
