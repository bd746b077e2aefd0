#pragma once

#include "tags/mp4/boxes.h"
#include "tags/tag.h"

// Tags of QuickTime and 3GPP files, which are outside of the item list: as boxes with a text in "udta", or in
// a list whose items have keys, in the "meta" box there or in the one beside "udta".

namespace lib4pm
{

// Adds the fields that the tag doesn't have yet. Returns those of them that cameras and editors write: edits
// leave them in place.
XStrList ReadUserTexts(ByteView udta, NTag &tag);

// The tags of a file before and after an edit.
struct TagEdit {
    const NTag &Old, &New;
    bool Keeps(const XStr &field) const { return Old.GetValue(field) == New.GetValue(field); }
};
// Appends a child of "udta" without the texts that ReadUserTexts converts to fields. As long as their field
// is unchanged, texts in further languages are kept, and those of cameras and editors.
void AppendWithoutUserTexts(ByteView udta, const Box &child, const TagEdit &edit, XMem &out);

}   // namespace lib4pm
