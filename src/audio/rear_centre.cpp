#include "audio/rear_centre.h"

#include <algorithm>

// Rotates the last three channels of each frame in place. The audio must have seven channels in
// the opposite order, since the current order isn't checked.
void MoveRearCentre(XAudioBlock &audio, RearCentre place)
{
    constexpr size_t channels = 7, firstMoved = 4;
    const size_t frameBytes = audio.FrameBytes(), sampleBytes = frameBytes / channels;
    // For AfterSides, channels 4, 5, 6 become 5, 6, 4; for BeforeSides they become 6, 4, 5.
    const size_t newFirst = place == RearCentre::AfterSides ? firstMoved + 1 : channels - 1;
    uint8_t *const end = audio.Data() + audio.Used;
    for (uint8_t *frame = audio.Data(); frame != end; frame += frameBytes)
        std::rotate(frame + firstMoved * sampleBytes, frame + newFirst * sampleBytes, frame + frameBytes);
}
