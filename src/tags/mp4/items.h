#pragma once

#include "core/report.h"
#include "tags/mp4/readers.h"
#include "tags/mp4/user_texts.h"
#include "tags/tag.h"

#include <set>

// Reads and writes the tags of MP4 files: the item list ("ilst") in the "meta" box of "udta".

namespace lib4pm
{

// How to store several values of a field. The numbers are those of the setting.
enum class MultiValues { SeparateItems, SeparateItemsReversed, JoinedBySlash };

// The original items of a field. They are written back unchanged unless the field is edited.
struct StoredField {
    XStr Name;        // PicturesField for all pictures
    XStr NameSpace;   // for freeform items, which contain their own name
    XStr NameInFile;
    XMem Items;
};
inline constexpr std::wstring_view PicturesField = L"_albumart";

struct ItemList {
    NTag Tags;
    std::set<uint32_t> Codes;   // codes of the items that were converted to fields
    XMem Unknown;               // unchanged bytes of items that have no field
    XStrList UnknownTexts;      // codes of those that contain a text, or a damaged value
    std::vector<StoredField> Fields;
    XStrList FieldsInPlace;   // were read from other boxes, which keep them until they are changed
    bool Damaged = false;     // the rest of the list can't be read
};

ItemList ReadUdata(ByteView udta, MultiValues multiValues, const STNStdReport &report = {});

// Returns the other contents of a "udta" box, or the "meta" box beside it: everything except the item list
// and free space, and optionally without other kinds of tags. Texts of changed fields are left out.
XMem CollectOtherUdtaChildren(ByteView udta, bool withOtherTags, const TagEdit &edit);

// Returns the payload of a new "udta" box. Old items are copied unless the tags replace them.
XMem BuildUdta(const NTag &tags, const ItemList &old, ByteView otherChildren, MultiValues multiValues);

}   // namespace lib4pm
