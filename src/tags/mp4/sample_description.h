#pragma once

#include "tags/mp4/track.h"

namespace lib4pm
{

// Reads what a track holds from its "stsd" box.
void ParseStsd(mp4track &track, ByteView payload);

}   // namespace lib4pm
