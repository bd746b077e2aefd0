#pragma once

#include <cstddef>
#include <string_view>

constexpr size_t AudioSignatureBytes = 36;   // FindAudioExtension looks at this many

// Returns the extension of the format of a file that begins with these bytes, such as ".flac", or null if it
// is unknown. Files with an ID3 tag in front count as MP3 files.
const wchar_t *FindAudioExtension(std::string_view head);
