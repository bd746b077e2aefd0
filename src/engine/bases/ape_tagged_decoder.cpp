#include "engine/bases/ape_tagged_decoder.h"

#include "tags/ape/apev2.h"
#include "tags/pending_edit.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    AddTagsAtEnd(tags, kinds);
}

bool clApeTaggedDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
        PendingEdit edit(file);
        return (TagAPEv2(edit).Change(tags, removed) && edit.Commit()) ||
               Fail(L"Error writing to file '" + path + L"', disk full?", "WriteIDTags");
    });
}

bool clApeTaggedDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) { return TagAPEv2(file).Remove(); });
}
