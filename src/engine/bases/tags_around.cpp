#include "engine/bases/tags_around.h"

#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>

bool HasReplayGain(const NTag &tags)
{
    return std::ranges::any_of(tags.Tags, [](const STInternalTag &element) {
        return element.Name.StartsWith(L"replaygain_", true);
    });
}

void TagsAround::Prepare()
{
    Ape.MaxSearched = TagAPEv2::ShortSearch;   // most files of other formats have no APE tag
    MoveID3v2ToStart();
}

// If the file has no ID3v2 tag at its start, this moves one from the end to there. Decoders would read it at
// the end, too, so that removed fields could reappear. Returns whether there was such a tag.
bool TagsAround::MoveID3v2ToStart()
{
    if (ID3v2.IsPresent() || ID3v2.FindAtEnd(Ape.TrailingTagSize()) == 0)
        return false;
    ID3v2.MoveToStart();
    return true;
}

static bool IsGain(const STInternalTag &element)
{
    return element.Name.StartsWith(L"mp3gain_", true) || element.Name.StartsWith(L"replaygain_", true);
}

static bool HasOnlyGains(BaseTag &tag)
{
    NTag fields;
    tag.Read(fields, false);   // a damaged tag still has fields
    return !fields.Tags.empty() && std::ranges::all_of(fields.Tags, IsGain);
}

TagsAround::Kinds TagsAround::Present()
{
    return {Ape.IsPresent() && !HasOnlyGains(Ape), ID3v2.IsPresent(), ID3v1.IsPresent()};
}

// Returns the fields of a tag that are neither replaced nor removed.
static NTag UnchangedFields(BaseTag &source, const NTag &tags, const XStrList &removed)
{
    NTag fields;
    source.Read(fields, false);   // a damaged tag still has fields
    XStrList changed = removed;   // may have other names for the same fields: "DATE" for "Year"
    for (const STInternalTag &element : tags.Tags)
        changed.Add(element.Name);
    const bool changesPictures = std::ranges::any_of(changed, IsAlbumArtName);
    fields.RemoveInternal(changesPictures ? 0 : NTag::KeepAlbumArt);
    std::erase_if(fields.Tags, [&changed](const STInternalTag &element) {
        return !FindNamesOfField(changed, element.Name, CommonNames::Synonyms).IsEmpty();
    });
    return fields;
}

// Returns those of the ID3v1 tag, and of the Lyrics3 tag before it, which has the longer texts.
static NTag UnchangedOldFields(PendingEdit &edit, const NTag &tags, const XStrList &removed)
{
    TagLyrics3 lyrics3(edit);
    TagID3v1 id3v1(edit);
    NTag fields = UnchangedFields(lyrics3, tags, removed);
    fields.MergeFrom(UnchangedFields(id3v1, tags, removed), false);
    return fields;
}

// For fields of an ID3v1 tag that are added to one whose texts are in UTF-8.
static NTag WithoutUnknownEncodings(NTag tags)
{
    std::erase_if(tags.Tags,
                  [](const STInternalTag &element) { return MayHaveOtherEncoding(element.Value); });
    return tags;
}

// Other programs update gains only in the APE tag, so copies of them would become wrong.
static NTag WithoutGains(NTag tags)
{
    std::erase_if(tags.Tags, IsGain);
    return tags;
}

// Removes the pictures whose type the tag doesn't have yet.
static void RemoveNewPictures(NTag &tags, BaseTag &tag)
{
    NTag stored;
    tag.Read(stored, false);
    std::erase_if(tags.Tags, [&stored](const STInternalTag &element) {
        return IsAlbumArtName(element.Name) && !stored.Find(element.Name, true);
    });
}

// If the APE tag has no fields left after a change, an older one takes its place, and must lose the removed
// fields, too.
static bool ChangeOlderApe(PendingEdit &edit, TagAPEv2 &ape, const NTag &written, const XStrList &removed)
{
    for (int64_t before = -1; written.Tags.empty() && before != edit.GetSize();) {
        before = edit.GetSize();
        if (!ape.Change(written, removed))
            return false;
    }
    return true;
}

// Changes only those fields that the tag has already.
static bool ChangeExisting(BaseTag &tag, const NTag &tags, const XStrList &removed)
{
    if (!tag.IsPresent())
        return true;
    NTag stored, written = tags;
    tag.Read(stored, false);   // if that fails because the tag has a wrong size, so does Change
    XStrList names;
    for (const STInternalTag &element : stored.Tags)
        names.Add(element.Name);
    std::erase_if(written.Tags, [&](const STInternalTag &element) {
        return IsAlbumArtName(element.Name)
                   ? !stored.Find(element.Name, true)
                   : FindNamesOfField(names, element.Name, CommonNames::Synonyms).IsEmpty();
    });
    return tag.Change(written, removed);
}

// Programs read the last tag, but if it has no fields left, the one before it takes its place. Therefore,
// this changes them all.
static bool ChangeID3v2AtEnd(PendingEdit &edit, int64_t bytesAfterTag, const NTag &tags,
                             const XStrList &removed)
{
    TagID3v2 id3v2(edit);
    while (id3v2.FindAtEnd(bytesAfterTag) > 0) {
        if (!ChangeExisting(id3v2, tags, removed))
            return false;
        if (id3v2.IsPresent())
            bytesAfterTag += id3v2.GetTagSize();
    }
    return true;
}

void TagsAround::Change(Kinds kinds, const NTag &tags, const XStrList &removed)
{
    const NTag none;
    const Kinds present = Present();
    const bool addsKind = !tags.Tags.empty() && !present.ID3v2 && (kinds.ID3v2 || !present.Ape);
    const NTag others = addsKind ? UnchangedOldFields(edit_, tags, removed) : none;
    NTag forApe = kinds.Ape ? tags : none, forID3v2 = kinds.ID3v2 ? tags : none,
         forID3v1 = kinds.ID3v1 ? tags : none;
    if (!present.Ape)
        forApe.MergeFrom(WithoutUnknownEncodings(others), false);
    else if (addsKind)
        forID3v2.MergeFrom(WithoutGains(UnchangedFields(Ape, tags, removed)), false);
    if (kinds.ID3v2 && kinds.Ape)   // some programs take a picture in an APE tag for audio
        RemoveNewPictures(forApe, Ape);
    for (NTag *const fields : {&forApe, &forID3v1})   // only ID3v2 tags can store frames without a field
        fields->RemoveInternal(~NTag::KeepID3Frames);
    // ID3v2 comes first: a wrong size in its header may be noticed only because it exceeds the size of the
    // file, and the other tags can make the file longer. A second ID3v2 tag at the end is read, too.
    edit_.Commit((!kinds.ID3v2 || ID3v2.AddID3v1Fields(others)) && ID3v2.Change(forID3v2, removed) &&
                 ChangeID3v2AtEnd(edit_, Ape.TrailingTagSize(), tags, removed) &&
                 (kinds.Ape ? Ape.Change(forApe, removed) : ChangeExisting(Ape, tags, removed)) &&
                 ChangeOlderApe(edit_, Ape, tags, removed) && Lyrics3.Change(tags, removed) &&
                 ID3v1.Change(forID3v1, removed));
}

void TagsAround::ChangeApe(const NTag &tags, const XStrList &removed)
{
    Ape.MaxSearched = TagAPEv2::LongSearch;
    NTag all = tags, own;
    Ape.Read(own, false);
    AddFieldsOfTagsAround(edit_, own, removed, all);
    edit_.Commit(ChangeExisting(ID3v2, tags, removed) &&
                 ChangeID3v2AtEnd(edit_, Ape.TrailingTagSize(), tags, removed) &&
                 Lyrics3.Change(tags, removed) && ChangeExisting(ID3v1, tags, removed) &&
                 Ape.Change(all, removed) && ChangeOlderApe(edit_, Ape, tags, removed));
}

void TagsAround::Remove()
{
    edit_.Commit(RemoveWithoutCommit());
}

bool TagsAround::RemoveWithoutCommit()
{
    bool isRemoved = ID3v2.Remove();
    while (isRemoved && MoveID3v2ToStart())
        isRemoved = ID3v2.Remove();
    // Since programs append their tag to those of others, there may be several of a kind.
    for (int64_t before = -1; isRemoved && before != edit_.GetSize();) {
        before = edit_.GetSize();
        isRemoved = Ape.Remove() && Lyrics3.Remove() && ID3v1.Remove();
    }
    return isRemoved;
}

void AddFieldsOfTagsAround(PendingEdit &edit, const NTag &own, const XStrList &removed, NTag &written)
{
    TagAPEv2 ape(edit);
    TagID3v2 id3v2(edit);
    if (written.Tags.empty())
        return;
    ape.MaxSearched = TagAPEv2::ShortSearch;
    if (!id3v2.IsPresent())
        id3v2.FindAtEnd(ape.TrailingTagSize());
    NTag others = UnchangedFields(ape, written, removed);
    others.MergeFrom(UnchangedFields(id3v2, written, removed), false);
    others.MergeFrom(WithoutUnknownEncodings(UnchangedOldFields(edit, written, removed)), false);
    std::erase_if(others.Tags,
                  [&own](const STInternalTag &element) { return own.Find(element.Name, true) != nullptr; });
    written.MergeMoveFrom(others, false);
}

bool ChangeTagsAround(PendingEdit &edit, const NTag &tags, const XStrList &removed)
{
    TagsAround around(edit);
    return ChangeExisting(around.ID3v2, tags, removed) && ChangeTagsAfter(edit, tags, removed);
}

bool ChangeTagsAfter(PendingEdit &edit, const NTag &tags, const XStrList &removed)
{
    TagAPEv2 ape(edit);
    TagID3v1 id3v1(edit);
    ape.MaxSearched = TagAPEv2::ShortSearch;
    return ChangeID3v2AtEnd(edit, ape.TrailingTagSize(), tags, removed) &&
           ChangeExisting(ape, tags, removed) && ChangeOlderApe(edit, ape, tags, removed) &&
           TagLyrics3(edit).Change(tags, removed) && ChangeExisting(id3v1, tags, removed);
}

bool RemoveTagsAround(PendingEdit &edit)
{
    return TagsAround(edit).RemoveWithoutCommit();
}
