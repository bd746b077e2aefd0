/*
 * Reads the APE tag and then the ID3v1 tag through a file handle of its own, and merges into or
 * deletes from the APE tag alone. URLs and files that can't be opened yield no tags, without an
 * error.
 */
#include "engine/ape_tagged_decoder.h"

#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    XFile file;
    if (XMediaFile::IsURL(input_.Source()) || !file.OpenReadMedia(input_.Source()))
        return;
    TagAPEv2 ape(file.Descriptor());
    TagID3v1 id3v1(file.Descriptor());
    AddTag(ape, tags, kinds);
    AddTag(id3v1, tags, kinds);
}

bool clApeTaggedDecoder::WriteTags(const XStr &path, NTag &tags)
{
    return UpdateTags(path, tags, NTag::KeepAlbumArt,
                      [&tags](XFile &file) { return TagAPEv2(file.Descriptor()).Merge(tags); });
}

bool clApeTaggedDecoder::DeleteTags(const XStr &path, const XStrList &names)
{
    return UpdateFile(path, "DeleteATag", [&names](XFile &file) {
        TagAPEv2 tag(file.Descriptor());
        // No names means the whole tag.
        return names.IsEmpty() ? tag.Remove() : tag.RemoveFields(names);
    });
}
