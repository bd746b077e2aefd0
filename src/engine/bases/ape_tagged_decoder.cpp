#include "engine/bases/ape_tagged_decoder.h"

#include "tags/ape/apev2.h"
#include "tags/id3/id3v2.h"
#include "tags/pending_edit.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    AddTagsAtEnd(tags, kinds);
}

bool clApeTaggedDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
        PendingEdit edit(file);
        // A wrong size in an ID3v2 header may be noticed only because it exceeds the size of the file, and
        // the APE tag can make the file longer.
        edit.Commit(TagID3v2(edit).CorrectSize() && TagAPEv2(edit).Change(tags, removed));
        return true;
    });
}

bool clApeTaggedDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        PendingEdit edit(file);
        edit.Commit(TagAPEv2(edit).Remove());
        return true;
    });
}
