/*
 * Appends zero samples piece by piece until the wanted length is reached, so that no single buffer
 * has to hold all of the silence.
 */
#include "effects/time/minimum_length.h"

#include "effects/bases/option_values.h"

bool clDSP_MinimumLength::Process(RenderedAudio &audio, const XListElementValue &options)
{
    const int64_t missing = audio.FramesIn(LengthOption(options, L"lengthms", 30000)) - audio.Frames();
    audio.ForEachPiece(missing, [&](int64_t, int64_t count) {
        audio.WriteSamples(audio.Frames(),
                           std::vector<double>(static_cast<size_t>(count) * audio.Channels()));
    });
    return true;
}
