#pragma once

#include <cstdint>
#include <vector>

// Binary data, such as file contents, pictures and tag blobs.
using XMem = std::vector<uint8_t>;
