/*
 * Swaps mirrored pieces from both ends up to the middle and reverses the frames in each, while the
 * samples within a frame keep their channel order.
 */
#include "effects/time/reverse.h"

#include <algorithm>

static XAudioBlock &ReverseFrames(XAudioBlock &block)
{
    const size_t size = block.FrameBytes(), frames = block.Frames();
    for (size_t i = 0; i < frames / 2; ++i)
        std::swap_ranges(block.Data() + i * size, block.Data() + (i + 1) * size,
                         block.Data() + (frames - 1 - i) * size);
    return block;
}

bool clDSP_Reverse::Process(RenderedAudio &audio, const XListElementValue &)
{
    XAudioBlock front;
    audio.ForEachPiece(audio.Frames() / 2, [&](int64_t first, int64_t count) {
        const int64_t opposite = audio.Frames() - first - count;
        // Kept before the next line overwrites its place. With an odd count, the middle frame
        // stays.
        front.Assign(audio.Read(first, count), false);
        audio.Write(first, ReverseFrames(audio.Read(opposite, count)));
        audio.Write(opposite, ReverseFrames(front));
    });
    return true;
}
