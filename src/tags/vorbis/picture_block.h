#pragma once

#include "tags/tag.h"

#include <span>
#include <string>

// A FLAC picture with its properties. It is stored in a block of its own, or as base64 in a comment.
struct PictureBlock {
    uint32_t Type = 3;
    std::string MimeType;
    XStr Description;
    uint32_t Width = 0;
    uint32_t Height = 0;
    XMem Data;

    PictureBlock() = default;
    explicit PictureBlock(const STInternalTag &albumArt);

    bool Read(std::span<const uint8_t> bytes);   // also false if it contains only a link to a picture
    XMem ToBytes() const;
};
