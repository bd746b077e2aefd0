/*
 * Keeps the stored tags of a file beside the edited ones and derives the changes from the two.
 * setTagInFile() makes both sides equal, the edit methods then change the edited side, and
 * changes() compares them. mergeArtwork() also renews the stored pictures, so that later
 * comparisons refer to the file as it is now.
 */
#include "ui/tageditor/state/intermediate.h"

#include "artwork/tag_artwork.h"

#include <algorithm>
#include <iterator>

// Files that are not compilations get no such field. A field that is already "0" in the file stays unchanged.
static NTag textToWrite(const ZKTEditTagsIntermediate &file)
{
    constexpr const wchar_t *flag = L"compilation";
    NTag text = file.metadata;
    // With "1" in the file, an edited "0" removes the field; with "0" in the file it stays, so
    // that nothing counts as changed.
    if (text.GetValue(flag) == L"0" && (file.didDeleteAll || file.textInFile.GetValue(flag) != L"0"))
        text.RemoveByName(flag);
    return text;
}

void ZKTEditTagsIntermediate::setTagInFile(const NTag &tag)
{
    textInFile.Tags.clear();
    std::ranges::copy_if(tag.Tags, std::back_inserter(textInFile.Tags),
                         [](const STInternalTag &element) { return !element.Name.StartsWith(L"_"); });
    metadata = textInFile;
    artwork = artworkInFile = artWorkElems(tag);
    didDeleteAll = false;
}

void ZKTEditTagsIntermediate::setValue(const XStr &name, const XStr &value, bool hasSeveralValues)
{
    // Uses the file's spelling of the name, so that an unchanged value doesn't count as a change.
    const STInternalTag *const stored = textInFile.Find(name);
    // The pointer above stays valid, since it points into the stored texts and not into this list.
    metadata.RemoveByName(name);
    if (value.IsEmpty())
        return;
    metadata.Add(stored ? stored->Name : name, value);
    metadata.Tags.back().HasSeveralValues = hasSeveralValues || !IsSingleValueTagField(name);
}

std::vector<STInternalTag> ZKTEditTagsIntermediate::findTexts(const XStrList &names) const
{
    std::vector<STInternalTag> texts;
    std::ranges::copy_if(metadata.Tags, std::back_inserter(texts),
                         [&](const STInternalTag &element) { return names.Find(element.Name, true); });
    return texts;
}

void ZKTEditTagsIntermediate::replaceTexts(const XStrList &names, std::vector<STInternalTag> texts)
{
    // Names for which no text is passed are removed, too.
    std::erase_if(metadata.Tags,
                  [&](const STInternalTag &element) { return names.Find(element.Name, true); });
    std::ranges::move(texts, std::back_inserter(metadata.Tags));
}

void ZKTEditTagsIntermediate::mergeArtwork(const ArtworkList &nowInFile)
{
    if (nowInFile == artworkInFile)
        return;
    const auto contains = [](const ArtworkList &pictures, const QXArtworkElem &picture) {
        return std::ranges::find(pictures, picture) != pictures.end();
    };
    ArtworkList added;
    // Only pictures that the user added are in neither stored list.
    std::ranges::copy_if(artwork, std::back_inserter(added), [&](const QXArtworkElem &picture) {
        return !contains(artworkInFile, picture) && !contains(nowInFile, picture);
    });
    const bool hasNewCover = std::ranges::any_of(added, &QXArtworkElem::isFrontCover);
    const auto goes = [&](const QXArtworkElem &picture) {
        return (contains(artworkInFile, picture) && !contains(artwork, picture)) ||
               (hasNewCover && picture.isFrontCover());
    };
    // Counted before erasing; no picture before this place goes, so it still fits afterwards. If
    // the file had A, B, C and now has A, B, C, E, and the user replaced B with D, the place is 1
    // and the result A, D, C, E. If none goes, the new ones are appended.
    const auto place = std::ranges::find_if(nowInFile, goes) - nowInFile.begin();
    ArtworkList merged = nowInFile;
    std::erase_if(merged, goes);
    merged.insert(merged.begin() + place, added.begin(), added.end());
    artwork = std::move(merged);
    artworkInFile = nowInFile;
}

void ZKTEditTagsIntermediate::deleteAll()
{
    clearMeta();
    artwork.clear();
    didDeleteAll = true;
}

NTag ZKTEditTagsIntermediate::editedTag() const
{
    NTag tag = textToWrite(*this);
    setArtworks(tag, artwork);
    return tag;
}

TagChanges ZKTEditTagsIntermediate::changes() const
{
    // Equal pictures can't add a change, so they are left out of both sides.
    if (artwork == artworkInFile)
        return CompareTags(textInFile, textToWrite(*this));
    NTag stored = textInFile;
    setArtworks(stored, artworkInFile);
    return CompareTags(stored, editedTag());
}
