#pragma once

#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"
#include "tags/pending_edit.h"

// The three kinds of tags that may stand around audio that has no place for any: ID3v2 in front, APE and
// ID3v1 behind. They change together or not at all, once; a
// runtime_error says why they did not.
class TagsAround
{
    PendingEdit edit_;

public:
    explicit TagsAround(XFile &file) : edit_(file), Ape(edit_), ID3v2(edit_), ID3v1(edit_) {}

    TagAPEv2 Ape;
    TagID3v2 ID3v2;
    TagID3v1 ID3v1;

    struct Kinds {
        bool Ape, ID3v2, ID3v1;
    };
    Kinds Present() { return {Ape.IsPresent(), ID3v2.IsPresent(), ID3v1.IsPresent()}; }

    // Takes the named fields out of all kinds and puts the tags into these.
    void Change(Kinds kinds, const NTag &tags, const XStrList &removed)
    {
        const NTag none;
        // First the one in front: what grows behind it could make a wrong size look right.
        edit_.Commit(ID3v2.Change(kinds.ID3v2 ? tags : none, removed) &&
                     Ape.Change(kinds.Ape ? tags : none, removed) &&
                     ID3v1.Change(kinds.ID3v1 ? tags : none, removed));
    }
    void Remove() { edit_.Commit(ID3v2.Remove() && Ape.Remove() && ID3v1.Remove()); }
};
