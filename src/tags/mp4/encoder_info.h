#pragma once

#include "tags/mp4/mp4file.h"

namespace lib4pm
{

// Reads the name of the encoder and the gapless information from the tags in a "udta" box.
void ParseEncoderInfo(file_reader &reader, const Box &udta, mp4file &file);

}   // namespace lib4pm
