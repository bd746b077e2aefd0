#pragma once

#include "core/report.h"
#include "tags/mp4/readers.h"
#include "tags/tag.h"

#include <set>

// The tags of an MP4 file: an item list ("ilst") inside the "meta" box of "udta".

namespace lib4pm
{

// How several values of one field are stored. The numbers are those of the setting.
enum class MultiValues { SeparateItems, SeparateItemsReversed, JoinedBySlash };

// The items that a field was read from. They are written back as they are while the field stays.
struct StoredField {
    XStr Name;        // of all pictures: PicturesField
    XStr NameSpace;   // of items that say their own name
    XMem Items;
};
inline constexpr std::wstring_view PicturesField = L"_albumart";

struct ItemList {
    NTag Tags;
    std::set<uint32_t> Codes;   // of the items that made the fields
    XMem Unknown;               // items that make no field, as they stand in the file
    std::vector<StoredField> Fields;
    bool Damaged = false;   // there is more, which can't be read
};

ItemList ReadUdata(ByteView udta, MultiValues multiValues, const STNStdReport &report = {});

// What else is in a "udta" box: everything but the item list and free space. Tags of other kinds may stay or
// go.
XMem CollectOtherUdtaChildren(ByteView udta, bool withTags = true);

// The payload of a new "udta" box. Of the old items it takes over those that the tags don't replace.
XMem BuildUdta(const NTag &tags, const ItemList &old, ByteView otherChildren, MultiValues multiValues);

}   // namespace lib4pm
