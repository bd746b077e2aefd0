#pragma once

#include "metadata/disc_metadata.h"

// The CDDB protocol, level 6, over HTTP. Blocks, and throws as web_service.h says.
TrackTags FetchFreedbTags(const DiscRecord &disc);
