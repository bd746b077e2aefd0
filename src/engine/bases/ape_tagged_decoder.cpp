#include "engine/bases/ape_tagged_decoder.h"

#include "engine/bases/tags_around.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    AddTagsAtEnd(tags, kinds);
}

bool clApeTaggedDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
        PendingEdit edit(file);
        edit.Commit(ChangeTagsAtEnd(edit, tags, removed));
        return true;
    });
}

bool clApeTaggedDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        PendingEdit edit(file);
        edit.Commit(TagAPEv2(edit).Remove() && TagID3v1(edit).Remove());
        return true;
    });
}
