#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// SHA-1 (FIPS 180-4), for identifiers that other systems define with it. It must not be used for security.
std::array<uint8_t, 20> SHA1Digest(std::string_view bytes);
