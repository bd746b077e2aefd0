/*
 * Reads the Tags of a Segment into a map from internal field names to records, lets callers change
 * it, and turns it back into bytes. ReadTags goes over the tags twice: names can only be
 * translated once it is known whether the file has part levels. It then sorts each Tag into global
 * ones, those of the only track, and bound ones that are kept as bytes. Each record holds decoded
 * text for lookups and the encoded bytes for writing, and serialization uses only the bytes. A
 * changed value therefore needs a new record, which SetValues makes.
 */
#include "tags/matroska/tag_record.h"

#include "tags/common_names.h"

#include <algorithm>

using EBML::Element;

namespace Matroska
{

namespace
{

constexpr uint64_t TrackLevel = 30, PartLevel = 40, AlbumLevel = 50, EditionLevel = 60;
constexpr int64_t MaxTagsSize = 16 << 20;   // they are stored in memory, texts more than once

// Internal is unique in the table, but InFile is not: it identifies a row only together with the
// level.
struct TagName {
    const wchar_t *Internal;
    const wchar_t *InFile;
    uint64_t Level;
};

// Internal names for titles above the album. ReadTags renames one of them to ALBUM if there is no
// album title.
constexpr wchar_t EditionTitle[] = L"EDITION", CollectionTitle[] = L"COLLECTION";

constexpr TagName TagNameMap[] = {
    {L"ALBUM", L"TITLE", AlbumLevel},
    {L"TITLE", L"TITLE", TrackLevel},
    {L"ARTIST", L"ARTIST", TrackLevel},
    {L"ALBUM_ARTIST", L"ARTIST", AlbumLevel},
    {L"TRACK_NUMBER", L"PART_NUMBER", TrackLevel},
    {L"TOTAL_TRACKS", L"TOTAL_PARTS", AlbumLevel},
    {L"DISC_NUMBER", L"PART_NUMBER", AlbumLevel},
    {L"TOTAL_DISCS", L"TOTAL_PARTS", EditionLevel},
    {L"REPLAYGAIN_TRACK_GAIN", L"REPLAYGAIN_GAIN", TrackLevel},
    {L"REPLAYGAIN_TRACK_PEAK", L"REPLAYGAIN_PEAK", TrackLevel},
    {L"REPLAYGAIN_ALBUM_GAIN", L"REPLAYGAIN_GAIN", AlbumLevel},
    {L"REPLAYGAIN_ALBUM_PEAK", L"REPLAYGAIN_PEAK", AlbumLevel},
};

// Returns the first entry for this name with the nearest level. A part is a disc of the album. Its box set or
// series has a title of its own.
XStr LookupInternalName(const XStr &name, uint64_t level, bool hasParts)
{
    // This must come before the table, where the nearest row for a TITLE at level 60 would be
    // ALBUM. Level 60 gives EDITION, level 70 COLLECTION.
    if (level > AlbumLevel && name == L"TITLE")
        return level > EditionLevel ? CollectionTitle : EditionTitle;
    // PART_NUMBER at level 40 becomes DISC_NUMBER, as at level 50. Passing false keeps TOTAL_PARTS
    // as TOTAL_TRACKS here, the number of tracks on this disc.
    if (level == PartLevel)
        return name == L"TITLE" ? L"DISCSUBTITLE" : LookupInternalName(name, AlbumLevel, false);
    // If there are parts between album and track, the album consists of discs, so its total counts
    // those.
    if (level == AlbumLevel && hasParts && name == L"TOTAL_PARTS")
        return L"TOTAL_DISCS";
    // The levels are unsigned, so the smaller one is subtracted from the larger one to avoid
    // wrapping around.
    const auto distance = [level](const TagName &row) {
        return std::max(row.Level, level) - std::min(row.Level, level);
    };
    // The comparison is strict, so the earlier row wins a tie: TOTAL_PARTS at level 55 is 5 away
    // from both rows and becomes TOTAL_TRACKS.
    const TagName *nearest = nullptr;
    for (const TagName &row : TagNameMap)
        if (name == row.InFile && (!nearest || distance(row) < distance(*nearest)))
            nearest = &row;
    // A name that isn't in the table is its own internal name.
    return nearest ? nearest->Internal : name;
}

struct Targets {
    std::optional<uint64_t> Level;
    bool HasUID = false;
    // Starts as true and is cleared by any other kind of UID, so it has a meaning only together
    // with HasUID.
    bool HasOnlyTracks = true;
    bool HasAllChapters = false;
    bool HaveParts = false;   // the tags of this file
    XMem Element;

    // A chapter UID of 0 stands for all chapters, so such a tag is treated like one without a UID.
    bool IsGlobal() const { return !HasUID || HasAllChapters; }
};

// Some programs write only the name of a level. The names of films are left out.
std::optional<uint64_t> LevelNamed(const XStr &name)
{
    constexpr std::pair<const wchar_t *, uint64_t> names[] = {
        {L"TRACK", TrackLevel}, {L"SONG", TrackLevel},  {L"PART", PartLevel},    {L"SESSION", PartLevel},
        {L"ALBUM", AlbumLevel}, {L"OPERA", AlbumLevel}, {L"CONCERT", AlbumLevel}};
    for (const auto &[known, level] : names)
        if (name.Equals(known, true))
            return level;
    return {};
}

XMem MakeTargets(uint64_t level)
{
    XMem data, element;
    EBML::AppendUInt(data, Id::TargetTypeValue, level);
    EBML::AppendElement(element, Id::Targets, data);
    return element;
}

Targets ReadTargets(const EBML::Reader &reader, const Element &tag)
{
    Targets targets;
    int count = 0;
    reader.ForEachChild(tag, [&](const Element &element) {
        if (element.Id != Id::Targets)
            return;
        // Element can hold only one Targets, so a second one is an error.
        if (++count > 1)
            throw EBML::ParseError();
        targets.Element = reader.ReadElement(element);
        std::optional<uint64_t> named;
        reader.ForEachChild(element, [&](const Element &child) {
            if (child.Id == Id::TargetTypeValue)
                targets.Level = reader.ReadUInt(child);
            if (child.Id == Id::TargetType)
                named = LevelNamed(XStr::FromUTF8(reader.ReadUTF8(child)));
            targets.HasUID |= child.Id == Id::TagTrackUID || child.Id == Id::TagEditionUID ||
                              child.Id == Id::TagChapterUID || child.Id == Id::TagAttachmentUID;
            targets.HasOnlyTracks &= child.Id != Id::TagEditionUID && child.Id != Id::TagChapterUID &&
                                     child.Id != Id::TagAttachmentUID;
            targets.HasAllChapters |= child.Id == Id::TagChapterUID && reader.ReadUInt(child) == 0;
        });
        // The number takes precedence over the name in whichever order they are stored, so the
        // name is applied after the loop.
        if (!targets.Level)
            targets.Level = named;
    });
    return targets;
}

// Reads a tag with those nested in it. The name of a nested one contains that of its parent.
SimpleTagRecord ReadSimpleTag(const EBML::Reader &reader, const Element &simpleTag, const Targets &targets,
                              const XStr &parent = L"")
{
    constexpr int64_t maxNameLength = 100;   // also limits the depth, and the memory for damaged files
    SimpleTagRecord record;
    std::vector<Element> nested;
    int valueCount = 0;
    reader.ForEachChild(simpleTag, [&](const Element &child) {
        // Nested tags wait until the loop is done, because their names need that of the parent,
        // which may be stored after them. They also stay out of Data, or AppendSimpleTag would
        // write them twice.
        if (child.Id == Id::SimpleTag)
            return nested.push_back(child);
        EBML::AppendBytes(record.Data, reader.ReadElement(child));
        if (child.Id == Id::TagName)
            record.Name = XStr::FromUTF8(reader.ReadUTF8(child)).Upper();
        if (child.Id == Id::TagString)
            record.Value = XStr::FromUTF8(reader.ReadUTF8(child));
        valueCount += child.Id == Id::TagString;
    });
    // Value has room for one text only. Each step down adds at least a slash to the name, so the
    // length check ends the recursion after about 100 levels.
    if (valueCount > 1 || parent.Length() > maxNameLength)
        throw EBML::ParseError();
    if (!parent.IsEmpty())
        record.Name = record.Name == L"SORT_WITH" ? parent + L"SORT" : parent + L"/" + record.Name;
    // Only the outermost name depends on the level. An ARTIST at level 50 passes on ALBUM_ARTIST,
    // so its SORT_WITH becomes ALBUM_ARTISTSORT. Its own record keeps the name ARTIST, which
    // SetValues reuses for new values.
    const XStr name =
        parent.IsEmpty() ? LookupInternalName(record.Name, *targets.Level, targets.HaveParts) : record.Name;
    for (const Element &child : nested)
        if (child.DataSize() > 0)
            record.Nested.push_back(ReadSimpleTag(reader, child, targets, name));
    return record;
}

void AddSimpleTag(const EBML::Reader &reader, const Element &simpleTag, const Targets &targets,
                  TagRecord &record)
{
    SimpleTagRecord read = ReadSimpleTag(reader, simpleTag, targets);
    read.Targets = targets.Element;
    // Without a text, such as with binary data, the tag goes under the empty name. It is written
    // again, but doesn't appear as an empty value of a field.
    const bool hasText = reader.FindChild(simpleTag, Id::TagString).has_value();
    record.GlobalTags[hasText ? LookupInternalName(read.Name, *targets.Level, targets.HaveParts) : XStr()]
        .push_back(std::move(read));
}

void AppendSimpleTag(XMem &out, const SimpleTagRecord &record)
{
    // Name and Value are not used here: changing them without Data has no effect on the file.
    XMem data = record.Data;
    for (const SimpleTagRecord &nested : record.Nested)
        AppendSimpleTag(data, nested);
    EBML::AppendElement(out, Id::SimpleTag, data);
}

void ForEachTag(const Segment &segment, const std::function<void(const Element &, const Targets &)> &visit)
{
    int64_t size = 0;
    segment.ForEachChildOf(Id::Tags, [&](const Element &tag) {
        // The sum includes children that are no Tags, and is checked before the contents of the
        // child are read.
        if ((size += tag.Size()) > MaxTagsSize)
            throw EBML::ParseError();
        if (tag.Id == Id::Tag)
            visit(tag, ReadTargets(segment.Reader(), tag));
    });
}

// Returns the track of a file that has no other one.
std::optional<Element> FindOnlyTrack(const Segment &segment)
{
    std::vector<Element> tracks;
    segment.ForEachChildOf(Id::Tracks, [&tracks](const Element &child) {
        if (child.Id == Id::TrackEntry)
            tracks.push_back(child);
    });
    // Entries of every type count, so the tags of a song with a video track stay bound to their
    // tracks.
    return tracks.size() == 1 ? std::optional(tracks[0]) : std::nullopt;
}

bool IsStatistic(const XStr &name)
{
    constexpr const wchar_t *names[] = {L"BPS", L"DURATION", L"NUMBER_OF_FRAMES", L"NUMBER_OF_BYTES",
                                        L"SOURCE_ID"};
    return name.StartsWith(L"_STATISTICS") || std::ranges::count(names, name) > 0;
}

// Such names of tracks are no titles: "Stereo", "Surround 5.1".
bool DescribesChannels(const XStr &trackName)
{
    static constexpr const wchar_t *words[] = {L"mono", L"stereo", L"surround", L"2.0", L"2.1",
                                               L"4.0",  L"5.0",    L"5.1",      L"6.1", L"7.1"};
    // Every word has to match: "Stereo Mix" is still a title.
    return std::ranges::all_of(XStrList(trackName, L" "),
                               [](const XStr &word) { return std::ranges::count(words, word.Lower()) > 0; });
}

// Decides which tags of the only track may become global. The empty name holds tags without text.
bool IsField(const XStr &name)
{
    return !name.IsEmpty() && name != L"ENCODER" && !IsStatistic(name);
}

// Adds the fields that the file has no global tag for. The others stay bound to the track, and so does the
// name of its encoder.
void AddTagsOfTrack(const TagRecord &tags, TagRecord &record)
{
    for (const auto &[name, simpleTags] : tags.GlobalTags) {
        // The values of a name move together or not at all. If the file has a global ARTIST,
        // try_emplace leaves it alone, and those of the track are written to BoundTags below.
        if (IsField(name) && record.GlobalTags.try_emplace(name, simpleTags).second)
            continue;
        for (const SimpleTagRecord &simpleTag : simpleTags) {
            XMem data = simpleTag.Targets;
            AppendSimpleTag(data, simpleTag);
            EBML::AppendElement(record.BoundTags, Id::Tag, data);
        }
    }
}

TagRecord ReadTags(const Segment &segment, uint64_t defaultLevel)
{
    bool haveParts = false;
    // A separate pass, because a tag of a part may follow those of the album whose names depend on
    // it.
    ForEachTag(segment,
               [&](const Element &, const Targets &targets) { haveParts |= targets.Level == PartLevel; });
    const EBML::Reader &reader = segment.Reader();
    const std::optional<Element> track = FindOnlyTrack(segment);
    TagRecord record, ofTrack;
    ForEachTag(segment, [&](const Element &tag, Targets targets) {
        const bool isOfTrack = track && targets.HasUID && targets.HasOnlyTracks;
        // The default level is only for global tags. The Targets element stays as it is and keeps
        // the UID of the track.
        if (isOfTrack)
            targets.Level = targets.Level.value_or(TrackLevel);
        else if (!targets.IsGlobal())
            return EBML::AppendBytes(record.BoundTags, reader.ReadElement(tag));
        // The assumed level is stored in a new Targets element, so it is stated explicitly when
        // the tags are written.
        if (!targets.Level)
            targets = {.Level = defaultLevel, .Element = MakeTargets(defaultLevel)};
        // Has to follow the assignment above, which resets this member.
        targets.HaveParts = haveParts;
        reader.ForEachChild(tag, [&](const Element &child) {
            if (child.Id == Id::SimpleTag && child.DataSize() > 0)
                AddSimpleTag(reader, child, targets, isOfTrack ? ofTrack : record);
        });
    });
    // Only now are all global tags known, which take precedence wherever they are in the file.
    AddTagsOfTrack(ofTrack, record);
    for (const wchar_t *title : {EditionTitle, CollectionTitle})
        if (!record.GlobalTags.contains(L"ALBUM"))   // some programs write that of the album there
            if (auto node = record.GlobalTags.extract(title)) {
                // Only the key changes. The records keep the name TITLE and their level, and are
                // written as before.
                node.key() = L"ALBUM";
                record.GlobalTags.insert(std::move(node));
            }
    const bool hasFields =
        std::ranges::any_of(ofTrack.GlobalTags, [](const auto &entry) { return IsField(entry.first); });
    const bool hasEncoder = ofTrack.GlobalTags.contains(L"ENCODER");   // the only tag of some songs
    // ofTrack has entries only if there is a single track, so track can be dereferenced here.
    if (const auto element =
            hasFields || hasEncoder ? reader.FindChild(*track, Id::TrackName) : std::nullopt) {
        const XStr name = XStr::FromUTF8(reader.ReadUTF8(*element));
        // With only an encoder tag, a name like "Stereo" is rejected. If there are other fields,
        // any name is accepted.
        if (hasFields || !DescribesChannels(name))
            record.TrackTitle = name;
    }
    return record;
}

bool IsWrittenByFFmpeg(const Segment &segment, const TagRecord &record)
{
    constexpr wchar_t muxer[] = L"Lavf";
    // An encoder bound to the track isn't among these values, because AddTagsOfTrack keeps it out
    // of the global tags.
    const XStrList encoders = record.ValuesOf(L"ENCODER");
    bool isFFmpegs = !encoders.IsEmpty() && encoders[0].StartsWith(muxer);
    segment.ForEachChildOf(Id::Info, [&](const Element &child) {
        isFFmpegs |=
            child.Id == Id::MuxingApp && XStr::FromUTF8(segment.Reader().ReadUTF8(child)).StartsWith(muxer);
    });
    return isFFmpegs;
}

bool HasOtherLevels(const Segment &segment)
{
    bool hasOthers = false;
    ForEachTag(segment, [&](const Element &, const Targets &targets) {
        // A missing level counts as that of the track, so only an explicit other level gives true.
        hasOthers |= targets.IsGlobal() && targets.Level.value_or(TrackLevel) != TrackLevel;
    });
    return hasOthers;
}

SimpleTagRecord MakeSimpleTag(const XStr &name, const XMem &targets, const XStr &value)
{
    // Name and Value must match what is put into Data: lookups use the former, writing the latter.
    SimpleTagRecord record = {name, value, targets, {}, {}};
    EBML::AppendString(record.Data, Id::TagName, name.ToUTF8());
    EBML::AppendString(record.Data, Id::TagString, value.ToUTF8());
    EBML::AppendString(record.Data, Id::TagLanguage, "und");
    EBML::AppendUInt(record.Data, Id::TagDefault, 1);
    return record;
}

}   // namespace

XStrList TagRecord::ValuesOf(const XStr &internalName) const
{
    XStrList values;
    if (const auto found = GlobalTags.find(internalName); found != GlobalTags.end())
        for (const SimpleTagRecord &simpleTag : found->second)
            values.Add(simpleTag.Value);
    return values;
}

// Visits each nested tag before those inside it, but not the parent itself.
static void VisitNested(const SimpleTagRecord &parent,
                        const std::function<void(const SimpleTagRecord &)> &visit)
{
    for (const SimpleTagRecord &nested : parent.Nested) {
        visit(nested);
        VisitNested(nested, visit);
    }
}

void TagRecord::ForEachNested(const std::function<void(const SimpleTagRecord &)> &visit) const
{
    for (const auto &[name, simpleTags] : GlobalTags)
        for (const SimpleTagRecord &simpleTag : simpleTags)
            VisitNested(simpleTag, visit);
}

static void RemoveNestedOf(SimpleTagRecord &parent, const XStr &field)
{
    // A match disappears with everything nested in it, so only the remaining ones are searched
    // further.
    std::erase_if(parent.Nested, [&field](const SimpleTagRecord &nested) {
        return !FindNamesOfField({nested.Name.c_str()}, field).IsEmpty();
    });
    for (SimpleTagRecord &nested : parent.Nested)
        RemoveNestedOf(nested, field);
}

void TagRecord::RemoveNested(const XStr &field)
{
    for (auto &[name, simpleTags] : GlobalTags)
        for (SimpleTagRecord &simpleTag : simpleTags)
            RemoveNestedOf(simpleTag, field);
}

void TagRecord::SetValues(const XStr &internalName, const XStrList &values)
{
    // Leaves the records alone if nothing changes, including several with equal values.
    if (ValuesOf(internalName) == values)
        return;
    // A field that is neither in the file nor in the table gets its internal name and the track
    // level.
    XStr name = internalName;
    XMem targets = MakeTargets(TrackLevel);
    const auto row = std::ranges::find(TagNameMap, internalName, &TagName::Internal);
    std::vector<SimpleTagRecord> old;
    // The entry is taken out and rebuilt below, so an empty list of values removes the field.
    // old[0] requires that lists in the map are never empty.
    if (auto node = GlobalTags.extract(internalName)) {
        old = std::move(node.mapped());
        name = old[0].Name;
        // A new DISC_NUMBER is normally written as PART_NUMBER at level 50. In files from ffmpeg
        // it keeps its name at level 30, while TRACK_NUMBER still becomes PART_NUMBER.
        targets = old[0].Targets;
    } else if (row != std::end(TagNameMap) && (!IsFromFFmpeg || row->Level == TrackLevel)) {
        name = row->InFile;
        targets = MakeTargets(row->Level);
    }
    for (const XStr &value : values) {
        // A value that is given twice gets two copies of the first matching record.
        const auto unchanged = std::ranges::find(old, value, &SimpleTagRecord::Value);
        GlobalTags[internalName].push_back(unchanged == old.end() ? MakeSimpleTag(name, targets, value)
                                                                  : *unchanged);
    }
    // If an artist is replaced, its ARTISTSORT is kept as a track field. The old records are no
    // longer in the map, so adding entries doesn't affect this loop.
    for (const SimpleTagRecord &simpleTag : old)
        if (!values.Find(simpleTag.Value))
            VisitNested(simpleTag, [this](const SimpleTagRecord &nested) {
                if (!nested.Value.IsEmpty())
                    GlobalTags[nested.Name].push_back(
                        MakeSimpleTag(nested.Name, MakeTargets(TrackLevel), nested.Value));
            });
}

// A Tag without a level belongs to the album. In files written by ffmpeg it belongs to the track: otherwise
// its artist would be read as the album artist, and its track number as the disc number.
TagRecord ReadTagRecord(const Segment &segment)
{
    TagRecord record = ReadTags(segment, AlbumLevel);
    if (!IsWrittenByFFmpeg(segment, record) || HasOtherLevels(segment))
        return record;
    // Names were translated with the assumed level, so the tags are read again instead of being
    // converted.
    record = ReadTags(segment, TrackLevel);
    record.IsFromFFmpeg = true;
    return record;
}

// Consecutive SimpleTags with the same targets share one Tag.
XMem SerializeTagRecord(const TagRecord &record)
{
    // The first item is the Targets element for comparison, the second the growing data of the
    // Tag, which begins with the same element.
    std::vector<std::pair<XMem, XMem>> tags;
    for (const auto &[name, simpleTags] : record.GlobalTags) {
        for (const SimpleTagRecord &simpleTag : simpleTags) {
            // Only neighbours in the order of names are merged: records with levels 50, 30 and 50
            // result in three Tags.
            if (tags.empty() || tags.back().first != simpleTag.Targets)
                tags.emplace_back(simpleTag.Targets, simpleTag.Targets);
            AppendSimpleTag(tags.back().second, simpleTag);
        }
    }
    XMem data;
    for (const auto &[targets, tag] : tags)
        EBML::AppendElement(data, Id::Tag, tag);
    // These are complete Tag elements already and need no header.
    EBML::AppendBytes(data, record.BoundTags);
    // The same limit as in ForEachTag, so that the result can be read again.
    if (std::ssize(data) > MaxTagsSize)
        throw EBML::ParseError("Overflow");
    return data;
}

}   // namespace Matroska
