#include "cdrip/methods/burst.h"

#include <algorithm>

ReadStatistics clRipperBurst::Rip()
{
    PrepareVerification();
    reader_.AttemptsPerFrame = 3;
    reader_.StopsAtFailure = true;
    TrackChecksums checksums = BeginChecksums();
    while (!buffer_.IsComplete()) {
        const FrameRange frames = AddBlock();
        const std::vector<FrameState> states = Read(frames, buffer_.Frame(frames.Start));
        if (const auto failed = std::ranges::find(states, FrameState::Failed); failed != states.end())
            throw RipError(XStr::Printf(L"%s: Error reading the frame at LBA %d", request_.Name,
                                        frames.Start + (failed - states.begin())));
        Deliver(frames.End, &checksums);
        listener_.OnProgress(TrackStatus::Ripping, PercentAt(frames.End));
    }
    CheckDisc();
    return Verify(checksums);
}
