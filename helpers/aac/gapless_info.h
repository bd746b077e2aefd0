#pragma once

#include "aac_output.h"

#include "core/text/text.h"

// Writes the exact start and end of the audio to an M4A file, for gapless playback: some players read the
// edit list, others a tag. HE-AAC gets no such tag, since players don't agree whether it counts the delay of
// the decoder. soundCheck is the text of a tag for volume adjustment, or empty. Throws
// std::runtime_error on failure.
void WriteGaplessInfo(std::wstring_view path, const GaplessInfo &gapless, uint32_t sampleRate,
                      const XStr &soundCheck);
