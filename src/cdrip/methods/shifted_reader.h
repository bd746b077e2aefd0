#pragma once

#include "cdrip/drive/cdda.h"
#include "cdrip/rip_settings.h"
#include "metadata/disc_record.h"

#include <functional>

// Where a range of the disc lies for a drive that delivers all audio moved by its read offset.
struct ShiftedRange {
    ShiftedRange(FrameRange range, int32_t sampleOffset);

    FrameRange Frames;   // what the drive has to be asked for
    int32_t Skip;        // the bytes of the first of them that lie before the range
    int64_t Bytes;       // of the range
};

enum class FrameState : uint8_t {
    Good,
    Flagged,   // the drive says that it could not correct all of it
    Failed,    // silence stands for it
};

// Reads the frames of a shifted range, those beyond the edges of the audio included.
class ShiftedReader
{
public:
    // Throws RipError when the drive does not hold that disc.
    ShiftedReader(const CDDADrive &drive, const STMetaCDTOCs &tocs, FrameRange range,
                  const RipSettings &settings);

    // Called before each command, and now and then while there is none to send.
    std::function<void()> OnPoll = [] {};
    bool UseC2 = false;   // turns itself off when the drive refuses
    bool C2WasRefused = false;
    int AttemptsPerFrame = 1;      // once a command has failed
    bool StopsAtFailure = false;   // the frames behind a failed one count as failed without being tried

    std::vector<FrameState> Read(FrameRange frames, uint8_t *audio);
    XMem ReadShifted(FrameRange range);   // with silence for what fails

    clCDDA &Drive() { return drive_; }
    FrameRange Audio() const { return audio_; }   // from the first audio frame of the disc to its last

private:
    clCDDA::ReadStatus Send(FrameRange frames, uint8_t *audio, FrameState *states);
    FrameState ReadSingly(int32_t frame, uint8_t *audio);
    bool IsNeeded(int32_t frame) const;

    clCDDA drive_;
    const FrameRange range_;
    const std::vector<FrameRange> tracks_;
    const FrameRange audio_;
    const int32_t sampleOffset_;
    const bool overRead_;
};
