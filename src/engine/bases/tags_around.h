#pragma once

#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"
#include "tags/pending_edit.h"

// Most programs ignore an ID3v1 tag if there is a tag of another kind. So a new tag of another kind also gets
// the fields of the ID3v1 tag that are neither replaced nor removed.
NTag WithID3v1Fields(TagID3v1 &id3v1, const NTag &tags, const XStrList &removed);

// Changes the tags of a file that ends with an APE tag, or with an ID3v1 tag after it. Fields are added to
// the ID3v1 tag only if there is one.
bool ChangeTagsAtEnd(PendingEdit &edit, const NTag &tags, const XStrList &removed);

// The tags around audio whose format has no place for tags: ID3v2 before it, APE and ID3v1 after it. They are
// edited together. If that fails, a runtime_error has the reason, and the file is unchanged.
class TagsAround
{
    PendingEdit edit_;

public:
    explicit TagsAround(XFile &file) : edit_(file), Ape(edit_), ID3v2(edit_), ID3v1(edit_)
    {
        Ape.MaxSearched = TagAPEv2::ShortSearch;   // most of these files have no APE tag
        MoveID3v2ToStart();
    }

    TagAPEv2 Ape;
    TagID3v2 ID3v2;
    TagID3v1 ID3v1;

    struct Kinds {
        bool Ape, ID3v2, ID3v1;
    };
    Kinds Present() { return {Ape.IsPresent(), ID3v2.IsPresent(), ID3v1.IsPresent()}; }

    // Removes the named fields from all kinds of tags, then adds the tags to the given kinds.
    void Change(Kinds kinds, const NTag &tags, const XStrList &removed)
    {
        const NTag none;
        const Kinds present = Present();
        const NTag all = present.Ape || present.ID3v2 ? tags : WithID3v1Fields(ID3v1, tags, removed);
        NTag withoutID3Frames = all;   // only ID3v2 tags can store frames without a field
        withoutID3Frames.RemoveInternal(~NTag::KeepID3Frames);
        // ID3v2 comes first: a wrong size in its header may be noticed only because it exceeds the size of
        // the file, and the other tags can make the file longer. If it has no fields left, a second ID3v2 tag
        // at the end takes its place, and must lose the removed fields, too.
        edit_.Commit(ID3v2.Change(kinds.ID3v2 ? all : none, removed) &&
                     (!MoveID3v2ToStart() || ID3v2.Change(none, removed)) &&
                     Ape.Change(kinds.Ape ? withoutID3Frames : none, removed) &&
                     ID3v1.Change(kinds.ID3v1 ? withoutID3Frames : none, removed));
    }
    void Remove()
    {
        bool isRemoved = ID3v2.Remove();
        while (isRemoved && MoveID3v2ToStart())
            isRemoved = ID3v2.Remove();
        edit_.Commit(isRemoved && Ape.Remove() && ID3v1.Remove());
    }

private:
    // If the file has no ID3v2 tag at its start, this moves one from the end to there. Decoders would read it
    // at the end, too, so that removed fields could reappear. Returns whether there was such a tag.
    bool MoveID3v2ToStart()
    {
        if (ID3v2.IsPresent() || ID3v2.FindAtEnd(Ape.TrailingTagSize()) == 0)
            return false;
        ID3v2.MoveToStart();
        return true;
    }
};
