#include "artwork/artwork_elem.h"

#include "core/text/number_format.h"
#include "images/image.h"
#include "images/image_bytes.h"

#include <algorithm>
#include <map>
#include <mutex>

// Returns the existing copy of these bytes if there is one, so that a cover that many
// files share is stored once.
static std::shared_ptr<const XMem> Intern(XMem bytes)
{
    static std::mutex mutex;
    static std::multimap<size_t, std::weak_ptr<const XMem>> bySize;
    static size_t cleanUpSize = 0;

    const std::lock_guard lock(mutex);
    for (auto [entry, end] = bySize.equal_range(bytes.size()); entry != end; ++entry)
        if (auto existing = entry->second.lock(); existing && *existing == bytes)
            return existing;
    if (bySize.size() >= cleanUpSize) {
        std::erase_if(bySize, [](const auto &entry) { return entry.second.expired(); });
        cleanUpSize = 2 * bySize.size() + 64;
    }
    auto added = std::make_shared<const XMem>(std::move(bytes));
    bySize.emplace(added->size(), added);
    return added;
}

QXArtworkElem::QXArtworkElem(XStr type, XStr description, XMem bytes)
    : artDescription(std::move(type)), subDescription(std::move(description))
{
    setContent(std::move(bytes));
}

const XMem &QXArtworkElem::content() const
{
    static const XMem none;
    return content_ ? *content_ : none;
}

void QXArtworkElem::setContent(XMem bytes)
{
    content_ = bytes.empty() ? nullptr : Intern(std::move(bytes));
}

bool QXArtworkElem::isFrontCover() const
{
    return artDescription.Equals(FrontCoverType, true) || artDescription.Equals(L"Front Cover", true);
}

std::array<XStr, 2> QXArtworkElem::artworkInfoLines() const
{
    if (!content_)
        return {};
    const XImageInfo info(*content_);
    const XStr fileSize = FormatFileSize(std::ssize(*content_), false, 0);
    if (info.Type == XImageInfo::Unknown)
        return {L"Unknown format", fileSize};
    return {XStr::Printf(L"%i x %i", info.Width, info.Height),
            XStr::Printf(L"%s  (%s)", fileSize, XStr::FromUTF8(info.Name))};
}

XStr QXArtworkElem::formatExtension() const
{
    return XStr::FromUTF8(XImageInfo(content()).Extension);
}

std::optional<XMem> QXArtworkElem::contentAsJPEG() const
{
    XMem bytes = content();
    EnsureJPEGArt(bytes);
    if (XImageInfo(bytes).Type != XImageInfo::JPEG)
        return std::nullopt;
    return bytes;
}

bool QXArtworkElem::resizeToFitInPixels(int32_t pixelLimit, int32_t kilobyteLimit)
{
    const auto pixels = static_cast<uint32_t>(std::max(pixelLimit, 0));
    const auto kilobytes = static_cast<uint32_t>(std::max(kilobyteLimit, 0));
    const PixelSize size = queryImageSizeOfImage(content());
    const bool hasTooManyPixels = pixels > 0 && std::max(size.width, size.height) > pixels;
    const bool hasTooManyBytes = kilobytes > 0 && content().size() > uint64_t{kilobytes} * 1024;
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
    QXArtworkElem marker(L"Files Contain Different Artworks", L"Deleting This Clears All File Artworks", {});
    marker.differentArtworks_ = true;
    return marker;
}

ArtworkList QXArtworkElem::mergeMultiFileArtList(const std::vector<ArtworkList> &files)
{
    if (files.empty())
        return {};
    if (std::ranges::count(files, files.front()) == std::ssize(files))
        return files.front();
    return {differentArtworksElemV2()};
}

PixelSize QXArtworkElem::queryImageSizeOfImage(const XMem &bytes)
{
    const XImageInfo info(bytes);
    return {info.Width, info.Height};
}

void EnsureJPEGArt(XMem &bytes)
{
    if (bytes.size() < 2 || (bytes[0] == 0xFF && (bytes[1] == 0xD8 || bytes[1] == 0xFE)))
        return;
    EncodeImageAsJpeg(XRaster(bytes), bytes, 85);
}
