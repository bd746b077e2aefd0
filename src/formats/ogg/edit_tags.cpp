/*
 * Changes or removes the comments of an Ogg file and the tags around it in one edit.
 */
#include "formats/ogg/edit_tags.h"

#include "engine/bases/tags_around.h"
#include "tags/vorbis/ogg_tags.h"

void ChangeOggFileTags(XFile &file, OggCodec preferred, const NTag &tags, const XStrList &removed)
{
    // Made before the first read, so that the callback can refuse to change the surrounding tags
    // after a read error.
    const ReadErrorWatch watch;
    NTag own, all = tags;
    ReadOggTags(file, preferred, own);
    PendingEdit unchanged(file);
    AddFieldsOfTagsAround(unchanged, own, removed, all);
    WriteOggTags(file, preferred, all, removed, [&](PendingEdit &edit) {
        return !watch.SawError() && ChangeTagsAround(edit, tags, removed);
    });
}

void RemoveOggFileTags(XFile &file, OggCodec preferred)
{
    RemoveOggTags(file, preferred, {}, RemoveTagsAround);
}
