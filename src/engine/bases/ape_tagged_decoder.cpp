/*
 * Reads the tags through AddTagsAround and changes them through TagsAround, on a file that
 * UpdateTags or UpdateFile opens for writing.
 */
#include "engine/bases/ape_tagged_decoder.h"

#include "engine/bases/tags_around.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    AddTagsAround(tags, kinds);
}

bool clApeTaggedDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
        TagsAround(file).ChangeApe(tags, removed);
        return true;
    });
}

bool clApeTaggedDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        TagsAround tags(file);
        // Set before Remove, so that the limit is in place when the tags are removed.
        tags.Ape.MaxSearched = TagAPEv2::LongSearch;
        tags.Remove();
        return true;
    });
}
