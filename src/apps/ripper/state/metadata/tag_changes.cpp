#include "apps/ripper/state/metadata/tag_changes.h"

#include "core/text/text_tools.h"
#include "metadata/merge.h"

#include <algorithm>

static std::vector<const STInternalTag *> elementsNamed(const NTag &tag, const XStr &name)
{
    std::vector<const STInternalTag *> elements;
    for (const STInternalTag &element : tag.Tags)
        if (element.Name.Equals(name, true))
            elements.push_back(&element);
    return elements;
}

void applyTagChanges(const NTag &before, const NTag &after, NTag &target)
{
    XStrList names;
    for (const NTag *version : {&before, &after})
        for (const STInternalTag &element : version->Tags)
            if (!names.Find(element.Name, true))
                names.Add(element.Name);
    for (const XStr &name : names) {
        const auto elements = elementsNamed(after, name);
        if (std::ranges::equal(elementsNamed(before, name), elements,
                               [](auto *a, auto *b) { return *a == *b; }))
            continue;
        const auto isNamed = [&](const STInternalTag &element) { return element.Name.Equals(name, true); };
        auto position = std::ranges::find_if(target.Tags, isNamed) - target.Tags.begin();
        target.RemoveByName(name);
        for (const STInternalTag *element : elements)
            target.Tags.insert(target.Tags.begin() + position++, *element);
    }
}

void applyDiscChanges(const DiscMetadata &before, const DiscMetadata &after, DiscMetadata &target)
{
    for (size_t track = 0; track < target.Tracks.size(); ++track) {
        const NTag original = target.Tracks[track];
        applyTagChanges(before.Tracks[track], after.Tracks[track], target.Tracks[track]);
        for (const STInternalTag &element : original.Tags)
            if (!element.Value.IsEmpty() && IsSearchText(target.Tracks[track], element.Name))
                target.Tracks[track].Put(element);
        RemoveOtherSortNames(original, target.Tracks[track]);
    }
    if (after.TrackNumberOffset != before.TrackNumberOffset)
        target.TrackNumberOffset = after.TrackNumberOffset;
}

bool isTypedText(const NTag &tag, const XStr &field, const XStr &text)
{
    return !text.IsEmpty() && tag.GetValue(TypedTextMark(field)) == text;
}

static bool hasTypedText(const NTag &tag)
{
    return std::ranges::any_of(tag.Tags, [&](const STInternalTag &element) {
        return isTypedText(tag, element.Name, element.Value);
    });
}

static void markChangedTexts(const NTag &before, NTag &tag)
{
    for (size_t i = 0, count = tag.Tags.size(); i < count; ++i) {
        const XStr name = tag.Tags[i].Name, text = tag.Tags[i].Value;
        if (name.StartsWith(L"_") || IsKeptByLookups(name) || text == before.GetValue(name))
            continue;
        tag.SetValue(TypedTextMark(name), text);
    }
}

void markTypedTexts(const TrackTags &before, TrackTags &edited)
{
    for (size_t track = 0; track < edited.size(); ++track)
        markChangedTexts(before[track], edited[track]);
}

void followTypedTexts(const TrackTags &before, TrackTags &edited)
{
    for (size_t track = 0; track < edited.size(); ++track)
        if (hasTypedText(before[track]))
            markChangedTexts(before[track], edited[track]);
}

bool wouldLoseEdits(const DiscMetadata &disc, const TrackTags &next)
{
    const bool keepsCover = std::ranges::any_of(next, [](const NTag &tag) { return !tag.Tags.empty(); });
    if (!keepsCover && HasChosenCover(disc))
        return true;
    const auto isOfChosenRelease = [](const NTag &tag) { return tag.Contains(EditedMark(L"Release")); };
    if (next.empty() && std::ranges::any_of(disc.Tracks, isOfChosenRelease))
        return true;
    // The artist and the album may have been typed to find the disc, unless it is known and looked up again.
    const auto mayBeForSearch = [&](const XStr &name, const XStr &text) {
        return (disc.Source == L"User" || !next.empty()) &&
               IsOneOfNoCase(name, {L"Artist", L"Album", L"Album Artist"}) &&
               std::ranges::all_of(disc.Tracks,
                                   [&](const NTag &other) { return other.GetValue(name) == text; });
    };
    const auto isLost = [&](size_t track, const STInternalTag &element) {
        const XStr &name = element.Name, &text = element.Value;
        // No service has ratings, and a lookup keeps them.
        const bool isRating = name.Equals(L"Rating", true) && text.ToInt64() > 0 && !next.empty();
        // Later titles may complete the album and the artist of an unknown disc.
        const bool disappears = !next.empty() && next[track].GetValue(name).IsEmpty();
        const bool isOfUnknownDisc =
            disc.Source == L"User" &&
            (name.Equals(L"Title", true) ||
             (disappears && IsOneOfNoCase(name, {L"Album", L"Artist", L"Album Artist", L"Year"})));
        const bool isTyped = isTypedText(disc.Tracks[track], name, text) && !mayBeForSearch(name, text);
        return (isTyped || isRating || isOfUnknownDisc) && !IsDefaultTitle(text) &&
               (next.empty() || !next[track].GetValue(name).Equals(text, true));
    };
    for (size_t track = 0; track < disc.Tracks.size(); ++track)
        for (const STInternalTag &element : disc.Tracks[track].Tags)
            if (isLost(track, element))
                return true;
    return false;
}
