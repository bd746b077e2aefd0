/*
 * Selects, replaces, reorders and converts the pictures among the elements of a tag. A picture's
 * type is part of its element name, and CoverPriority ranks these types to decide which picture is
 * the cover. FindCover uses that ranking, and ReplaceCover and PutCoverFirst act on the picture it
 * finds. The last two functions change picture data in place and return whether they succeeded for
 * every picture they had to change.
 */
#include "tags/artwork.h"

#include "images/image_bytes.h"

#include <algorithm>

static constexpr int FrontCoverType = 3;

// Elements that aren't pictures get -1, below the 0 of pictures such as a back cover.
static int PriorityOf(const STInternalTag &picture)
{
    XStr type, description;
    SplitAlbumArtName(picture.Name, type, description);
    return IsAlbumArtName(picture.Name) ? CoverPriority(type) : -1;
}

static bool IsUndefined(const XStr &typeText)
{
    return typeText.IsEmpty() || typeText.Equals(UndefinedPictureType, true);
}

int PictureTypeNumber(const XStr &typeText)
{
    const int type = AlbumArtTypeFromName(typeText);   // that of a front cover for unknown names
    // Converting the type back to its name exposes the fallback: an unknown name doesn't match the
    // suffix of the front cover and gives 0. Names such as "Front Cover 2" are accepted by their
    // priority instead.
    const bool isKnown = AlbumArtTypeSuffix(type).Equals(L"_" + typeText, true);
    return isKnown || CoverPriority(typeText) > 1 ? type : 0;
}

int CoverPriority(const XStr &typeText)
{
    // The ranks are 3 for a front cover, 2 for one with more text after it, 1 for an undefined
    // type and 0 for other types. ReplaceCover relies on 0 meaning that a picture is no cover.
    if (typeText.Equals(AlbumArtTypeSuffix(FrontCoverType).Mid(2), true) ||
        typeText.Equals(L"Front Cover", true))
        return 3;
    return typeText.StartsWith(L"Front Cover ", true) ? 2 : IsUndefined(typeText) ? 1 : 0;
}

const STInternalTag *FindCover(const NTag &tag)
{
    // The first of several equal pictures wins. In a tag without pictures, the maximum is some
    // other element, hence the check of the name.
    const auto cover = std::ranges::max_element(tag.Tags, {}, PriorityOf);
    return cover != tag.Tags.end() && IsAlbumArtName(cover->Name) ? &*cover : nullptr;
}

void ReplaceCover(NTag &tag, XMem bytes)
{
    const STInternalTag *const cover = FindCover(tag);
    // If there are only pictures of other types, they are kept and the new one is added.
    if (!cover || PriorityOf(*cover) == 0)
        return tag.AddAlbumArt(FrontCoverType, {}, std::move(bytes));
    XStr name(AlbumArtCompareKey(cover->Name));   // the description was that of the old picture
    XStr type, description;
    SplitAlbumArtName(name, type, description);
    if (type.IsEmpty() && cover->Data == bytes)
        return;   // M4A stores no types, so the file would be written without a change
    if (IsUndefined(type))
        name = NumberedAlbumArtName(name) + AlbumArtTypeSuffix(FrontCoverType);
    // FindCover returns a pointer to const, so the element is reached again by its index.
    STInternalTag &replaced = tag.Tags[cover - tag.Tags.data()];
    replaced.Name = std::move(name);
    replaced.Data = std::move(bytes);
}

void PutCoverFirst(NTag &tag)
{
    if (const STInternalTag *const cover = FindCover(tag)) {
        const auto place = tag.Tags.begin() + (cover - tag.Tags.data());
        // This finds at least the cover itself, so first is never behind place. The rotation keeps
        // the order of the others: title, back, front becomes title, front, back.
        const auto first = std::ranges::find_if(
            tag.Tags, [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
        std::rotate(first, place, place + 1);
    }
}

bool ConvertTagArtwork(NTag &tag, const NTag &stored)
{
    // Pictures whose bytes are already in the stored tag are not converted.
    const auto isStored = [&stored](const XMem &picture) {
        return std::ranges::find(stored.Tags, picture, &STInternalTag::Data) != stored.Tags.end();
    };
    // The conversion stands before the && so that one failure doesn't keep later pictures from
    // being converted.
    bool areConverted = true;
    for (STInternalTag &element : tag.Tags)
        if (IsAlbumArtName(element.Name) && !element.Data.empty() && !isStored(element.Data))
            areConverted = ConvertToJPEGOrPNG(element.Data) && areConverted;
    return areConverted;
}

bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    bool allFit = true;
    for (STInternalTag &picture : tag.Tags) {
        if (!IsAlbumArtName(picture.Name) || FitsLimits(picture.Data, pixelLimit, kilobyteLimit))
            continue;   // it remains unchanged whatever its format
        ShrinkImageBytes(picture.Data, pixelLimit, kilobyteLimit);
        // Checked again because shrinking may not reach the limits. The loop continues with the
        // other pictures even then.
        allFit = allFit && FitsLimits(picture.Data, pixelLimit, kilobyteLimit);
    }
    return allFit;
}
