#pragma once

#include "tags/tag.h"

// Opus files store gains as integers in units of 1/256 dB, relative to a level that is 5 dB below that of
// ReplayGain.
void R128ToReplayGain(NTag &tag);
void ReplayGainToR128(NTag &tag);
bool AreOneGain(std::wstring_view name, std::wstring_view other);   // whether both names mean the same gain
