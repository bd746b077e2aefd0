#pragma once

#include <cstdint>
#include <span>

// Reads the type and size of a picture from the first bytes of a file, without decoding it. All fields stay
// empty if the bytes are not a picture or the header is damaged.
struct XImageInfo {
    enum Format { Unknown, JPEG, PNG, GIF, BMP, WebP, TIFF, ICO, AVIF, HEIC, PCX, SKA, TGA, WBMP };

    explicit XImageInfo(std::span<const uint8_t> bytes);
    // The formats from PCX on are recognised by a few numbers, which other data may have, too.
    bool HasSignature() const { return Type != Unknown && Type < PCX; }

    Format Type = Unknown;
    const char *Name = "";
    const char *MimeType = "";
    const char *Extension = "";   // without the dot
    uint32_t Width = 0;
    uint32_t Height = 0;
};
