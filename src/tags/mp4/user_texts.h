#pragma once

#include "tags/mp4/boxes.h"
#include "tags/tag.h"

// Tags of QuickTime and 3GPP files, which are outside of the item list: as boxes with a text in "udta", or in
// a list whose items have keys.

namespace lib4pm
{

// Adds the fields that the tag doesn't have yet.
void ReadUserTexts(ByteView udta, NTag &tag);

// Appends a child of "udta" without the texts that ReadUserTexts converts to fields.
void AppendWithoutUserTexts(ByteView udta, const Box &child, XMem &out);

}   // namespace lib4pm
