#pragma once

#include "cdrip/drive/cdda.h"
#include "cdrip/rip_settings.h"
#include "metadata/disc_record.h"

#include <functional>
#include <set>

// A range of the disc as the drive sees it. A drive returns all audio shifted by its read offset, which is
// counted in samples, so the range may start in the middle of a frame.
struct ShiftedRange {
    ShiftedRange(FrameRange range, int32_t sampleOffset);

    FrameRange Frames;   // the frames to request from the drive
    int32_t Skip;        // how many bytes of the first frame lie before the range
    int64_t Bytes;       // the length of the range
};

enum class FrameState : uint8_t {
    Good,
    Flagged,   // the drive reported C2 errors, which it could not correct
    Failed,    // unreadable, and replaced by silence
};

// Reads the frames of a shifted range, which may extend beyond the audio of the disc.
class ShiftedReader
{
public:
    // Throws RipError when the drive does not contain this disc.
    ShiftedReader(const CDDADrive &drive, const STMetaCDTOCs &tocs, FrameRange range,
                  const RipSettings &settings);

    // Called before each command to the drive. An exception stops the reading.
    std::function<void()> OnPoll = [] {};
    bool UseC2 = false;   // reset when the drive refuses to report C2 errors
    bool C2WasRefused = false;
    int AttemptsPerFrame = 1;      // when frames are read singly after a failed command
    bool StopsAtFailure = false;   // do not read the frames after a failed one, but report them as failed

    // Frames that were only requested because of the offset, and that the drive could not read.
    std::set<int32_t> SilentFrames;

    std::vector<FrameState> Read(FrameRange frames, uint8_t *audio);
    XMem ReadShifted(FrameRange range);   // returns silence for unreadable frames

    clCDDA &Drive() { return drive_; }
    FrameRange Audio() const { return audio_; }   // from the first audio frame of the disc to the last

private:
    clCDDA::ReadStatus Send(FrameRange frames, uint8_t *audio, FrameState *states);
    FrameState ReadSingleFrame(int32_t frame, uint8_t *audio);
    bool IsNeeded(int32_t frame) const;

    clCDDA drive_;
    const FrameRange range_;
    const std::vector<FrameRange> tracks_;
    const FrameRange audio_;
    const int32_t sampleOffset_;
    const bool overRead_;
};
