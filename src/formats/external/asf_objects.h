#pragma once

#include "net/media_file.h"

#include <functional>
#include <string_view>

// The header of an ASF file, such as Windows Media Audio, is a list of objects (ASF 1.2, section 3). Each
// begins with a GUID and its size.
namespace ASF
{

using std::string_view_literals::operator""sv;

constexpr size_t GUIDSize = 16, ObjectHeaderSize = GUIDSize + 8;
constexpr std::string_view Header = "\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\0\xAA\0\x62\xCE\x6C"sv;
constexpr std::string_view FileProperties =
    "\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11\x8E\xE4\0\xC0\x0C\x20\x53\x65"sv;
constexpr std::string_view StreamProperties =
    "\x91\x07\xDC\xB7\xB7\xA9\xCF\x11\x8E\xE6\0\xC0\x0C\x20\x53\x65"sv;
constexpr std::string_view Audio = "\x40\x9E\x69\xF8\x4D\x5B\xCF\x11\xA8\xFD\0\x80\x5F\x5C\x44\x2B"sv;

// Calls visit with the GUID and the offset of each object in the header that begins at start. Returns the end
// of the header, or 0 if there is none.
int64_t ForEachObject(XMediaFile &file, int64_t start,
                      const std::function<void(std::string_view id, int64_t offset)> &visit);

}   // namespace ASF
