#pragma once

#include "tags/mp4/boxes.h"
#include "tags/tag.h"

#include <functional>

// Tags of QuickTime and 3GPP files, which are outside of the item list: as boxes with a text in "udta", or in
// a list whose items have keys.

namespace lib4pm
{

// Adds the fields that the tag doesn't have yet. Returns those of them that cameras and editors write: edits
// leave them in place.
XStrList ReadUserTexts(ByteView udta, NTag &tag);

using FieldTest = std::function<bool(const XStr &field)>;
// Appends a child of "udta" without the texts that ReadUserTexts converts to fields. Those of cameras and
// editors are appended if their field is unchanged.
void AppendWithoutUserTexts(ByteView udta, const Box &child, const FieldTest &isUnchanged, XMem &out);

}   // namespace lib4pm
