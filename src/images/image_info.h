#pragma once

#include <cstdint>
#include <span>

// What the first bytes of a picture file say of it. Nothing is decoded. Bytes that are no picture, or whose
// header cannot be read, leave every field empty.
struct XImageInfo {
    enum Format { Unknown, JPEG, PNG, GIF, BMP, WebP, TIFF, ICO, AVIF, HEIC };

    explicit XImageInfo(std::span<const uint8_t> bytes);

    Format Type = Unknown;
    const char *Name = "";
    const char *MimeType = "";
    const char *Extension = "";   // without the dot
    uint32_t Width = 0;
    uint32_t Height = 0;
};
