#pragma once

#include "tags/tag.h"

#include <array>
#include <memory>
#include <optional>

struct PixelSize {
    uint32_t width = 0;
    uint32_t height = 0;

    bool operator==(const PixelSize &) const = default;
};

constexpr const wchar_t *FrontCoverType = L"Front Album Cover";

// One picture of a tag. Equal bytes are held once in the process, however many files and copies have them.
class QXArtworkElem
{
public:
    XStr artDescription;   // the type, such as "Front Album Cover"
    XStr subDescription;

    QXArtworkElem() = default;
    QXArtworkElem(XStr type, XStr description, XMem bytes);
    bool operator==(const QXArtworkElem &) const = default;

    const XMem &content() const;   // encoded; empty for the marker
    void setContent(XMem bytes);
    bool isDifferentArtworks() const { return differentArtworks_; }
    bool isFrontCover() const;   // also under the name "Front Cover"

    std::array<XStr, 2> artworkInfoLines() const;   // "500 x 500" and "48 KB  (JPEG)"
    XStr formatExtension() const;                   // without the dot; empty for an unknown format
    std::optional<XMem> contentAsJPEG() const;
    // A limit of 0 is not applied. Answers whether the bytes changed.
    bool resizeToFitInPixels(int32_t pixelLimit, int32_t kilobyteLimit);

    // The marker that stands for the pictures of files that do not all have the same.
    static QXArtworkElem differentArtworksElemV2();
    // The pictures that all files have, or the marker alone.
    static std::vector<QXArtworkElem>
    mergeMultiFileArtList(const std::vector<std::vector<QXArtworkElem>> &files);
    static PixelSize queryImageSizeOfImage(const XMem &bytes);   // from the header; 0 x 0 when unreadable

private:
    std::shared_ptr<const XMem> content_;   // null without bytes; equal bytes have equal pointers
    bool differentArtworks_ = false;
};

using ArtworkList = std::vector<QXArtworkElem>;

// Turns a picture of another format into a JPEG of quality 85. What cannot be decoded stays as it is.
void EnsureJPEGArt(XMem &bytes);
