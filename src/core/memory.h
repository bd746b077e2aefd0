#pragma once

#include <cstdint>
#include <vector>

// Binary data on its way through the engine: file contents, pictures, tag blobs.
using XMem = std::vector<uint8_t>;
