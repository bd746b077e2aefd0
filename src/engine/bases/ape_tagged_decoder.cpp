#include "engine/bases/ape_tagged_decoder.h"

#include "tags/ape/apev2.h"

void clApeTaggedDecoder::ReadTags(NTag &tags, XStr &kinds)
{
    AddTagsAtEnd(tags, kinds);
}

bool clApeTaggedDecoder::WriteTags(const XStr &path, NTag &tags)
{
    return UpdateTags(path, tags, NTag::KeepAlbumArt, [&](XFile &file) {
        return TagAPEv2(file).Merge(tags) ||
               Fail(L"Error writing to file '" + path + L"', disk full?", "WriteIDTags");
    });
}

bool clApeTaggedDecoder::DeleteTags(const XStr &path, const XStrList &names)
{
    return UpdateFile(path, "DeleteATag", [&names](XFile &file) {
        TagAPEv2 tag(file);
        return names.IsEmpty() ? tag.Remove() : tag.RemoveFields(names);
    });
}
