#pragma once

#include "cdrip/rip_context.h"

// A ripped file gets its name only when the rip ends, so that no library takes in half an album.

// Creates the empty file that the worker writes instead of the output, when the profile wants one. False
// with errno.
[[nodiscard]] bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings,
                                         size_t queueIndex, size_t encoderIndex);

// Moves it onto the disk under the output's name. It only ever replaces the file that was there when the rip
// began; one that has appeared since, from another drive perhaps, stays, and the output's name gets a number.
// False with errno.
[[nodiscard]] bool PlaceOutput(STTrackEncoder &output);
void DiscardOutput(const STTrackEncoder &output);
