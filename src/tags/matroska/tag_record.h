#pragma once

#include "core/text/string_list.h"
#include "tags/matroska/segment.h"

namespace Matroska
{

struct SimpleTagRecord {
    XStr Name;   // name in the file; for nested tags the internal name: ARTISTSORT, ARTIST/INSTRUMENTS
    XStr Value;
    XMem Targets;                          // the Targets element, which contains the level
    XMem Data;                             // the name, the value, their language and other data
    std::vector<SimpleTagRecord> Nested;   // describe the value, such as the sort name of an artist

    bool operator==(const SimpleTagRecord &) const = default;
};

// The Tags of a file. The meaning of a TagName depends on its level: TITLE is that of the album at level 50,
// and that of the track at level 30. The internal names (ALBUM, TITLE) are unique.
struct TagRecord {
    // The tags of the whole file by internal name. Tags without an internal name are stored under the empty
    // text.
    std::map<XStr, std::vector<SimpleTagRecord>> GlobalTags;
    // The unchanged Tag elements of tracks, chapters, editions and attachments. If a file has only one track,
    // its tags are global, too, except for statistics: programs that copy an Ogg file to Matroska write them
    // in this way, and the title as the name of the track.
    XMem BoundTags;
    XStr TrackTitle;   // that name, if there are such tags
    // ffmpeg ignores levels and stores the album title as ALBUM. New fields in its files are named in the
    // same way.
    bool IsFromFFmpeg = false;

    XStrList ValuesOf(const XStr &internalName) const;
    void ForEachNested(const std::function<void(const SimpleTagRecord &)> &visit) const;
    void RemoveNested(const XStr &field);
    // Sets the values of a field. Unchanged values keep their language and other data. New values get the
    // name and level of the old ones. What was nested in those becomes a tag of its own.
    void SetValues(const XStr &internalName, const XStrList &values);

    bool operator==(const TagRecord &) const = default;
};

TagRecord ReadTagRecord(const Segment &segment);
XMem SerializeTagRecord(const TagRecord &record);   // returns the data of a Tags element

}   // namespace Matroska
