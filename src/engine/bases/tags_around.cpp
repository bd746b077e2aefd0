#include "engine/bases/tags_around.h"

#include "tags/common_names.h"

NTag WithID3v1Fields(TagID3v1 &id3v1, const NTag &tags, const XStrList &removed)
{
    NTag all = tags, old;
    if (tags.Tags.empty() || !id3v1.Read(old, false))
        return all;
    XStrList changed = removed;   // may have other names for the same fields: "DATE" for "Year"
    for (const STInternalTag &element : tags.Tags)
        changed.Add(element.Name);
    for (STInternalTag &element : old.Tags)
        if (FindNamesOfField(changed, element.Name, CommonNames::Synonyms).IsEmpty())
            all.Tags.push_back(std::move(element));
    return all;
}

bool ChangeTagsAtEnd(PendingEdit &edit, const NTag &tags, const XStrList &removed)
{
    TagAPEv2 ape(edit);
    TagID3v1 id3v1(edit);
    const bool hasID3v1 = id3v1.IsPresent();
    NTag withID3v1Fields;
    const NTag *all = &tags;   // not copied, since pictures can need much memory
    if (hasID3v1 && !ape.IsPresent())
        all = &(withID3v1Fields = WithID3v1Fields(id3v1, tags, removed));
    // A wrong size in an ID3v2 header may be noticed only because it exceeds the size of the file, and the
    // APE tag can make the file longer.
    return TagID3v2(edit).CorrectSize() && ape.Change(*all, removed) &&
           id3v1.Change(hasID3v1 ? tags : NTag(), removed);
}
