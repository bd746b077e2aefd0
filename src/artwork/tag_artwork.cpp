/*
 * Converts the pictures of a tag to a list and back, and applies the rules for which pictures
 * replace others. artWorkElems reads the list, setFrontCover and addPictures change it, and
 * setArtworks writes it back in place of all old pictures. The choice of the cover rests on
 * PriorityOf, which findCover, setFrontCover and replaceableArtworkTypes share so that they agree.
 */
#include "artwork/tag_artwork.h"

#include "tags/artwork.h"

#include <algorithm>
#include <iterator>

// The description of the marker is a message and not a type, so it isn't looked up. With 0,
// setFrontCover doesn't replace the marker but adds a cover.
static int PriorityOf(const QXArtworkElem &picture)
{
    return picture.isDifferentArtworks() ? 0 : CoverPriority(picture.artDescription);
}

ArtworkList artWorkElems(const NTag &tag)
{
    ArtworkList pictures;
    for (const STInternalTag &element : tag.Tags) {
        if (!IsAlbumArtName(element.Name))
            continue;
        XStr type, description;
        SplitAlbumArtName(element.Name, type, description);
        pictures.emplace_back(std::move(type), std::move(description), element.Data);
    }
    return pictures;
}

bool isTagArtwork(const NTag &tag, size_t index)
{
    return index < tag.Tags.size() && IsAlbumArtName(tag.Tags[index].Name);
}

void setArtworks(NTag &tag, const ArtworkList &pictures)
{
    std::erase_if(tag.Tags, [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
    int number = 0;
    for (const QXArtworkElem &picture : pictures) {
        if (picture.isDifferentArtworks())
            continue;
        // Counts only the pictures that are written, including those without a type: after an
        // untyped picture, a "Back Album Cover" gets number 2. The marker uses no number.
        ++number;
        if (picture.artDescription.IsEmpty() && picture.subDescription.IsEmpty())
            tag.AddAlbumArt(0, {}, picture.content());
        else
            tag.AddData(MakeAlbumArtName(number, picture.artDescription, picture.subDescription),
                        picture.content());
    }
}

// Returns null only for an empty list. A picture with priority 0 is returned if there is no better
// one, and the first one wins a tie. The pointer goes into the list, so it is valid only until the
// list changes.
const QXArtworkElem *findCover(const ArtworkList &pictures)
{
    const auto cover = std::ranges::max_element(pictures, {}, PriorityOf);
    return cover == pictures.end() ? nullptr : &*cover;
}

// Replaces the picture with the highest priority at its place in the list, and keeps its type if
// it has one. If the list is empty or the highest priority is 0, the cover is added at the end.
void setFrontCover(ArtworkList &pictures, XMem bytes)
{
    const auto cover = std::ranges::max_element(pictures, {}, PriorityOf);
    if (cover == pictures.end() || PriorityOf(*cover) == 0)
        pictures.emplace_back(FrontCoverType, XStr(), std::move(bytes));
    else if (!cover->hasType())
        *cover = QXArtworkElem(FrontCoverType, XStr(), std::move(bytes));
    else
        *cover =
            QXArtworkElem(cover->artDescription, XStr(), std::move(bytes));   // a description would be old
}

// An album can have several leaflet pages, artists and so on.
static bool isUniqueType(const XStr &type)
{
    // Front covers are missing here because addPictures passes them to setFrontCover.
    return type == L"Back Album Cover" || type == L"32x32 Icon" || type == L"Other Icon";
}

void addPictures(ArtworkList &pictures, const ArtworkList &added)
{
    for (const QXArtworkElem &picture : added)
        if (picture.isFrontCover())
            setFrontCover(pictures, picture.content());
    // The old pictures must go before the new ones are copied, or the new ones would be erased
    // too. An added "Back Album Cover" replaces the old one, while an added "Leaflet Page" joins
    // those that exist.
    std::erase_if(pictures, [&added](const QXArtworkElem &own) {
        return isUniqueType(own.artDescription) &&
               std::ranges::find(added, own.artDescription, &QXArtworkElem::artDescription) != added.end();
    });
    std::ranges::copy_if(added, std::back_inserter(pictures),
                         [](const QXArtworkElem &picture) { return !picture.isFrontCover(); });
}

XStrList replaceableArtworkTypes(const ArtworkList &pictures)
{
    XStrList types;
    // A picture that can serve as the cover is reported as FrontCoverType even if its own type is
    // different or missing, since setFrontCover goes by priority.
    for (const QXArtworkElem &picture : pictures)
        if (PriorityOf(picture) > 0)
            types.Add(FrontCoverType);
        else if (isUniqueType(picture.artDescription))
            types.Add(picture.artDescription);
    return types;
}

// The array is static, so the span stays valid after the return. unusedArtworkTypes keeps its
// order.
std::span<const wchar_t *const> artworkTypes()
{
    // clang-format off
    static constexpr const wchar_t *types[] = {
        FrontCoverType, L"Back Album Cover", L"Leaflet Page", L"Media", L"Lead Artist", L"Artist", L"Conductor",
        L"Band", L"Composer", L"Writer", L"Recording Location", L"During Recording", L"During Performance",
        L"Video Capture", L"Illustration", L"Artist Logo", L"Publisher Logo", L"32x32 Icon", L"Other Icon",
    };
    // clang-format on
    return types;
}

XStrList unusedArtworkTypes(const ArtworkList &pictures)
{
    XStrList types;
    for (const wchar_t *type : artworkTypes())
        if (std::ranges::none_of(pictures,
                                 [type](const auto &picture) { return picture.artDescription == type; }))
            types.Add(type);
    return types;
}
