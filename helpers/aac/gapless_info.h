#pragma once

#include "aac_file.h"

#include "core/text/text.h"

// Tells players where the audio of an M4A file begins and ends, to the frame: some go by the edit list, some
// by a tag. A text for the player's volume control can go with it. Throws std::runtime_error.
void WriteGaplessInfo(std::wstring_view path, const AACExtent &extent, uint32_t sampleRate,
                      const XStr &soundCheck);
