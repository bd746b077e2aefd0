#pragma once

#include "artwork/picture_store.h"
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

// One picture of a tag. Equal pictures are stored once, and those of a large collection on the disk.
class QXArtworkElem
{
public:
    XStr artDescription;   // the type, such as "Front Album Cover"
    XStr subDescription;

    QXArtworkElem() = default;
    QXArtworkElem(XStr type, XStr description, XMem bytes);
    bool operator==(const QXArtworkElem &) const = default;

    XMem content() const;   // the encoded picture; empty for the marker
    void setContent(XMem bytes);
    bool hasContent() const { return content_ != nullptr; }
    bool isDifferentArtworks() const { return differentArtworks_; }
    bool hasType() const;        // some formats store none
    bool isFrontCover() const;   // also true for the type "Front Cover"

    std::array<XStr, 2> artworkInfoLines() const;   // "500 x 500" and "48 KB  (JPEG)"
    XStr formatExtension() const;                   // without the dot; empty for an unknown format
    std::optional<XMem> contentAsJPEG() const;
    // A limit of 0 means no limit. Returns whether the picture changed.
    bool resizeToFitInPixels(int32_t pixelLimit, int32_t kilobyteLimit);

    // Returns a marker that represents the pictures of several files if they differ.
    static QXArtworkElem differentArtworksElemV2();
    // Returns the pictures of the files if all files have the same ones, otherwise only the marker. A picture
    // without type and description is the same as one that has them.
    static std::vector<QXArtworkElem>
    mergeMultiFileArtList(const std::vector<std::vector<QXArtworkElem>> &files);
    static PixelSize queryImageSizeOfImage(const XMem &bytes);   // from the header; 0 x 0 when unreadable

private:
    std::shared_ptr<const StoredPicture> content_;   // null if empty; equal pictures have the same pointer
    bool differentArtworks_ = false;
};

using ArtworkList = std::vector<QXArtworkElem>;

// Converts pictures of other formats to JPEG with quality 85. Pictures that cannot
// be decoded are not changed.
void EnsureJPEGArt(XMem &bytes);
