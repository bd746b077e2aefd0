#pragma once

#include "core/text/string_list.h"
#include "tags/matroska/segment.h"

namespace Matroska
{

struct SimpleTagRecord {
    XStr Name;   // in the file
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
    // ffmpeg knows no levels, and names the album ALBUM. New fields of its files get such names, too.
    bool IsFromFFmpeg = false;

    XStrList ValuesOf(const XStr &internalName) const;
    // Tags whose values stay keep their languages and whatever else they hold. New values of a field stand
    // under the name and the level of the old ones.
    void SetValues(const XStr &internalName, const XStrList &values);

    bool operator==(const TagRecord &) const = default;
};

TagRecord ReadTagRecord(const Segment &segment);
XMem SerializeTagRecord(const TagRecord &record);   // the data of a Tags element

}   // namespace Matroska
