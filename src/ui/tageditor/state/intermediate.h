#pragma once

#include "artwork/artwork_elem.h"
#include "tags/qx_tag.h"
#include "tasks/file_tags.h"

#include <span>

// The editing state of one file: its stored tags and the edited ones. Pictures are stored separately from the
// texts, so that a cover that many files share is in memory only once.
struct ZKTEditTagsIntermediate {
    XStr url;
    QXTag fileProps;
    bool isReadOnly = false;

    QXTag textInFile;
    ArtworkList artworkInFile;

    QXTag metadata;
    ArtworkList artwork;
    bool didDeleteAll = false;   // also removes tags that the editor doesn't show

    void setTagInFile(const NTag &tag);   // discards the edits
    // An empty value removes the field.
    void setValue(const XStr &name, const XStr &value, bool hasSeveralValues);
    std::vector<STInternalTag> findTexts(const XStrList &names) const;
    void replaceTexts(const XStrList &names, std::vector<STInternalTag> texts);
    // Another program may have changed the pictures since the file was read. Applies the edits to those.
    void mergeArtwork(const ArtworkList &nowInFile);
    void clearMeta() { metadata.Tags.clear(); }
    void deleteAll();

    NTag editedTag() const;
    TagChanges changes() const;
    bool isEdited() const { return didDeleteAll || artwork != artworkInFile || !changes().IsEmpty(); }
};

using EditStates = std::span<ZKTEditTagsIntermediate>;
