#pragma once

#include "tags/tag.h"

// Opus files store gains as whole numbers of 1/256 dB, against a reference 5 dB below that of ReplayGain.
void R128ToReplayGain(NTag &tag);
void ReplayGainToR128(NTag &tag);
bool AreOneGain(std::wstring_view name, std::wstring_view other);   // the two names of one gain
