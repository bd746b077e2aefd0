#pragma once

#include "artwork/artwork_elem.h"
#include "tags/qx_tag.h"
#include "tasks/file_tags.h"

#include <span>

// The editing state of one file: what it holds, and what it is to hold. Pictures are kept apart from the
// texts, so that a cover which many files share is in memory once.
struct ZKTEditTagsIntermediate {
    XStr url;
    QXTag fileProps;
    bool isReadOnly = false;

    QXTag textInFile;
    ArtworkList artworkInFile;

    QXTag metadata;
    ArtworkList artwork;
    bool didDeleteAll = false;   // also what the editor does not show is to go

    void setTagInFile(const NTag &tag);                   // drops the edits
    void setValue(const XStr &name, const XStr &value);   // an empty value removes the field
    void clearMeta() { metadata.Tags.clear(); }
    void deleteAll();

    NTag editedTag() const;
    TagChanges changes() const;
    bool isEdited() const { return didDeleteAll || !changes().IsEmpty(); }
};

using EditStates = std::span<ZKTEditTagsIntermediate>;
