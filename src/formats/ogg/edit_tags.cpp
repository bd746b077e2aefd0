#include "formats/ogg/edit_tags.h"

#include "engine/bases/tags_around.h"
#include "tags/vorbis/ogg_tags.h"

#include <stdexcept>

// The tags around the stream are changed first: editing those of the Ogg stream can replace the file, but not
// for this descriptor. Its functions read from the current position.
static void Commit(PendingEdit &edit, bool succeeded, XFile &file)
{
    edit.Commit(succeeded);
    if (!file.Seek(0))
        throw std::runtime_error("Error reading the Ogg file.");
}

void ChangeOggFileTags(XFile &file, OggCodec preferred, const NTag &tags, const XStrList &removed)
{
    PendingEdit edit(file);
    NTag own, all = tags;
    ReadOggTags(file, preferred, own);
    AddFieldsOfTagsAround(edit, own, removed, all);
    Commit(edit, ChangeTagsAround(edit, tags, removed), file);
    WriteOggTags(file, preferred, all, removed);
}

void RemoveOggFileTags(XFile &file, OggCodec preferred)
{
    PendingEdit edit(file);
    Commit(edit, RemoveTagsAround(edit), file);
    RemoveOggTags(file, preferred, {});
}
