#pragma once

#include "tags/matroska/segment.h"

namespace Matroska
{

struct SimpleTagRecord {
    XStr Value;
    XMem Targets;   // the element under which it stands, which tells its level
    XMem Element;   // all of it, with its language and whatever else it holds

    bool operator==(const SimpleTagRecord &) const = default;
};

// The Tags of a file. What a TagName means depends on its level: TITLE is the album's at 50, the track's at
// 30. The internal names (ALBUM, TITLE) tell them apart.
struct TagRecord {
    // Of the whole file, by their internal names. Those without a text have the empty one.
    std::map<XStr, std::vector<SimpleTagRecord>> GlobalTags;
    XMem BoundTags;   // the Tag elements of tracks, chapters, editions and attachments, as they were

    bool operator==(const TagRecord &) const = default;
};

SimpleTagRecord MakeSimpleTagRecord(const XStr &internalName, const XStr &value);
TagRecord ReadTagRecord(const Segment &segment);
XMem SerializeTagRecord(const TagRecord &record);   // the data of a Tags element

}   // namespace Matroska
