/*
 * Sets the length by cutting the audio or by appending copies of it to itself; "lengthms" wins
 * over "fixed".
 */
#include "effects/time/loop.h"

#include "effects/bases/option_values.h"

bool clDSP_Loop::Process(RenderedAudio &audio, const XListElementValue &options)
{
    const int64_t frames = audio.Frames();
    const double multiple = static_cast<double>(frames) * DecimalOption(options, L"fixed", 2);
    const int64_t wanted = options.Value(L"lengthms").IsEmpty()
                               ? static_cast<int64_t>(std::clamp(multiple, 0.0, 0x1p48))
                               : audio.FramesIn(LengthOption(options, L"lengthms"));
    hasCut_ = wanted < frames;
    if (hasCut_)
        audio.Truncate(wanted);
    // Each copy at most doubles the audio: 100 frames grow to 200, then to 350 if that is wanted.
    // Empty audio would never grow.
    while (frames && audio.Frames() < wanted)
        audio.Copy(0, audio.Frames(), std::min(audio.Frames(), wanted - audio.Frames()));
    return true;
}
