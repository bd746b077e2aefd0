#pragma once

#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"
#include "tags/id3/lyrics3.h"
#include "tags/pending_edit.h"

#include <optional>

// The tags around audio: ID3v2 before it, APE, Lyrics3 and ID3v1 after it. They are edited together. If that
// fails, a runtime_error has the reason, and the file is unchanged.
class TagsAround
{
    std::optional<PendingEdit> ownEdit_;
    PendingEdit &edit_;

public:
    explicit TagsAround(XFile &file) : ownEdit_(std::in_place, file), edit_(*ownEdit_) { Prepare(); }
    // The edit may contain other changes, which are committed together with those of the tags.
    explicit TagsAround(PendingEdit &edit) : edit_(edit) { Prepare(); }

    TagAPEv2 Ape{edit_};
    TagID3v2 ID3v2{edit_};
    TagLyrics3 Lyrics3{edit_};
    TagID3v1 ID3v1{edit_};

    struct Kinds {
        bool Ape, ID3v2, ID3v1;
    };
    // Returns the kinds that hold the fields of the file. An APE tag that contains only gains, which MP3Gain
    // adds beside other tags, is not one of them.
    Kinds Present();

    // Removes the named fields from all kinds of tags, then adds the tags to the given kinds. Many programs
    // read only one kind of tag, so a new one also gets the other fields of the file. In an APE tag of
    // another program, this changes only the fields that it has.
    void Change(Kinds kinds, const NTag &tags, const XStrList &removed);
    // For formats whose own tags are APE tags.
    void ChangeApe(const NTag &tags, const XStrList &removed);
    void Remove();
    [[nodiscard]] bool RemoveWithoutCommit();   // in the edit, which the caller commits

private:
    void Prepare();
    bool MoveID3v2ToStart();
};

// ID3v1 tags have no fields for it.
bool HasReplayGain(const NTag &tags);

// Some programs write APE and ID3 tags around files of any format. They are read where the format's own tags
// lack a field, and edited together with these.
//
// Adds the fields that only those tags have, except for removed ones, to those that will be written to the
// format's own tags. Other programs may read only one kind of tag.
void AddFieldsOfTagsAround(PendingEdit &edit, const NTag &own, const XStrList &removed, NTag &written);
// Change the fields that the tags have. Return false if reading fails.
[[nodiscard]] bool ChangeTagsAround(PendingEdit &edit, const NTag &tags, const XStrList &removed);
[[nodiscard]] bool ChangeTagsAfter(PendingEdit &edit, const NTag &tags, const XStrList &removed);
[[nodiscard]] bool RemoveTagsAround(PendingEdit &edit);
