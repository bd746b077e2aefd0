#pragma once

#include "metadata/disc_metadata.h"

// The providers that only use data that was read from the disc.

TrackTags ReadCDTextTags(const DiscRecord &disc);
TrackTags ReadCodeTags(const DiscRecord &disc);   // "ISRC" and "UPC"
