/*
 * Holds one picture of a tag and merges the picture lists of several files. Bytes go through
 * StorePicture when they are set, so equal contents share one pointer, and comparing elements
 * needs no look at the bytes. Dimensions, format and size come from the stored info, while
 * content() loads the encoded bytes on each call. A change such as resizing therefore edits a
 * loaded copy and sets it again, which leaves other elements with the old content as they were.
 */
#include "artwork/artwork_elem.h"

#include "core/text/number_format.h"
#include "images/image.h"
#include "images/image_bytes.h"
#include "tags/artwork.h"

#include <algorithm>
#include <functional>

QXArtworkElem::QXArtworkElem(XStr type, XStr description, XMem bytes)
    : artDescription(std::move(type)), subDescription(std::move(description))
{
    setContent(std::move(bytes));
}

XMem QXArtworkElem::content() const
{
    return content_ ? content_->Load() : XMem();
}

void QXArtworkElem::setContent(XMem bytes)
{
    // Empty bytes become a null pointer, so that hasContent() is false and elements without
    // content compare equal.
    content_ = bytes.empty() ? nullptr : StorePicture(std::move(bytes));
}

bool QXArtworkElem::hasType() const
{
    return !artDescription.IsEmpty() && !artDescription.Equals(UndefinedPictureType, true);
}

bool QXArtworkElem::isFrontCover() const
{
    return artDescription.Equals(FrontCoverType, true) || artDescription.Equals(L"Front Cover", true);
}

std::array<XStr, 2> QXArtworkElem::artworkInfoLines() const
{
    if (!content_)
        return {};
    const XImageInfo &info = content_->Info();
    const XStr fileSize = FormatFileSize(static_cast<int64_t>(content_->Size()), false, 0);
    if (info.Type == XImageInfo::Unknown)
        return {L"Unknown format", fileSize};
    return {XStr::Printf(L"%i x %i", info.Width, info.Height),
            XStr::Printf(L"%s  (%s)", fileSize, XStr::FromUTF8(info.Name))};
}

XStr QXArtworkElem::formatExtension() const
{
    return XStr::FromUTF8(content_ ? content_->Info().Extension : "");
}

std::optional<XMem> QXArtworkElem::contentAsJPEG() const
{
    XMem bytes = content();
    EnsureJPEGArt(bytes);
    // EnsureJPEGArt doesn't report a failure; bytes that it couldn't decode are still in their old
    // format here.
    if (XImageInfo(bytes).Type != XImageInfo::JPEG)
        return std::nullopt;
    return bytes;
}

bool QXArtworkElem::resizeToFitInPixels(int32_t pixelLimit, int32_t kilobyteLimit)
{
    // Negative limits become 0, which means no limit. A plain cast would turn -1 into 4294967295.
    const auto pixels = static_cast<uint32_t>(std::max(pixelLimit, 0));
    const auto kilobytes = static_cast<uint32_t>(std::max(kilobyteLimit, 0));
    if (!content_)
        return false;
    // The longer side counts: with a limit of 500, a picture of 600 x 400 is too large.
    const bool hasTooManyPixels =
        pixels > 0 && std::max(content_->Info().Width, content_->Info().Height) > pixels;
    // The product is computed in 64 bits, since a limit of 4194304 KB or more would overflow 32
    // bits.
    const bool hasTooManyBytes = kilobytes > 0 && content_->Size() > uint64_t{kilobytes} * 1024;
    if (!hasTooManyPixels && !hasTooManyBytes)
        return false;
    XMem bytes = content();
    if (!ShrinkImageBytes(bytes, pixels, kilobytes))
        return false;
    setContent(std::move(bytes));
    return true;
}

QXArtworkElem QXArtworkElem::differentArtworksElemV2()
{
    // The two texts take the place of type and description, so callers have to test
    // isDifferentArtworks() before they use these fields as such.
    QXArtworkElem marker(L"Files Contain Different Artworks", L"Deleting This Clears All File Artworks", {});
    marker.differentArtworks_ = true;
    return marker;
}

ArtworkList QXArtworkElem::mergeMultiFileArtList(const std::vector<ArtworkList> &files)
{
    if (files.empty())
        return {};
    const auto countTypes = [](const ArtworkList &pictures) {
        return std::ranges::count_if(pictures, std::mem_fn(&QXArtworkElem::hasType));
    };
    // The list with the most typed pictures is the reference, because isSame works in one
    // direction: a picture without type and description matches a described one with the same
    // content, but not the reverse. If one file has an untyped picture and another has it as
    // "Front Album Cover", the typed list is returned.
    const ArtworkList &described = *std::ranges::max_element(files, {}, countTypes);
    const auto isSame = [](const QXArtworkElem &own, const QXArtworkElem &other) {
        return own == other ||
               (!own.hasType() && own.subDescription.IsEmpty() && own.content_ == other.content_);
    };
    // Number and order matter too: two different pictures in swapped order give the marker.
    const bool areSame = std::ranges::all_of(
        files, [&](const ArtworkList &pictures) { return std::ranges::equal(pictures, described, isSame); });
    return areSame ? described : ArtworkList{differentArtworksElemV2()};
}

PixelSize QXArtworkElem::queryImageSizeOfImage(const XMem &bytes)
{
    const XImageInfo info(bytes);
    return {info.Width, info.Height};
}

void EnsureJPEGArt(XMem &bytes)
{
    // Bytes that begin with FF D8, the start of a JPEG, or with FF FE are kept as they are, which
    // avoids a second lossy encoding.
    if (bytes.size() < 2 || (bytes[0] == 0xFF && (bytes[1] == 0xD8 || bytes[1] == 0xFE)))
        return;
    EncodeImageAsJpeg(XRaster(bytes), bytes, 85);
}
