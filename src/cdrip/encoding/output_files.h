#pragma once

#include "cdrip/rip_context.h"

// A ripped file gets its name only when the rip ends, so that no library takes in half an album.

// Creates the empty file that the worker writes instead of the output, when the profile wants one. False
// with errno.
[[nodiscard]] bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings);

// Moves it to its place, or to the next free name when a file lies there that may not be replaced. False with
// errno.
[[nodiscard]] bool PlaceOutput(STTrackEncoder &output);
void DiscardOutput(const STTrackEncoder &output);
