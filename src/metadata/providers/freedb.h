#pragma once

#include "metadata/disc_metadata.h"

// Looks up a disc with the CDDB protocol, level 6, over HTTP. Blocks, and throws the
// exceptions of web_service.h.
TrackTags FetchFreedbTags(const DiscRecord &disc);
