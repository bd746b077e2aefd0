#pragma once

#include "tags/mp4/track.h"

namespace lib4pm
{

// Reads the codec and its parameters from the "stsd" box of a track.
void ParseStsd(mp4track &track, ByteView payload);

}   // namespace lib4pm
