/*
 * Converts between a Matroska file's tag record and the fields of an NTag. Reading turns the
 * record into fields, fills in a lacking title from the segment or the track, and adds the
 * pictures last. Writing and deleting go through writeTagsInternal, whose callback edits a copy of
 * the record and puts new Info, Tracks and Attachments data into the replacements. A changed
 * record is serialized after the callback, and UpdateSegment then receives all replacements
 * together. An exception before that call leaves the file as it was.
 */
#include "tags/matroska/matroska_tags.h"

#include "core/files/files.h"
#include "tags/common_names.h"
#include "tags/matroska/pictures.h"
#include "tags/matroska/tag_record.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>

using EBML::Element;
using namespace Matroska;

namespace
{

// NTag stores "3/12" in one field, Matroska in two tags.
struct NumberTag {
    // The field in an NTag; the other two members are names of Matroska tags.
    const wchar_t *Name;
    const wchar_t *Number;
    const wchar_t *Total;
};
constexpr NumberTag NumberTagTriples[] = {{L"track", L"TRACK_NUMBER", L"TOTAL_TRACKS"},
                                          {L"disc", L"DISC_NUMBER", L"TOTAL_DISCS"}};

// Names for new fields. All others have the names that other programs use.
constexpr std::pair<const wchar_t *, const wchar_t *> SpecialNamePairs[] = {
    {L"year", L"DATE_RECORDED"}, {L"release date", L"DATE_RELEASED"}, {L"album artist", L"ALBUM_ARTIST"}};

constexpr const wchar_t *Year = L"Year", *ReleaseDate = L"Release date";

// Returns a row of the static table, or null for a field that isn't stored as a number with a
// total.
const NumberTag *FindNumberTag(const XStr &name)
{
    const auto found = std::ranges::find_if(
        NumberTagTriples, [&](const NumberTag &row) { return name.Equals(row.Name, true); });
    return found == std::end(NumberTagTriples) ? nullptr : found;
}

// Chooses the tag name for a field that the file doesn't have yet. In files from ffmpeg, the
// special names and DISC_NUMBER are passed over in favor of the upper-case common name; only the
// track keeps TRACK_NUMBER there. So "album artist" becomes ALBUM_ARTIST in other files, but takes
// its common name in an ffmpeg file.
XStr NewInternalName(const XStr &field, bool isFromFFmpeg)
{
    if (const NumberTag *const row = FindNumberTag(field);
        row && (!isFromFFmpeg || field.Equals(L"track", true)))
        return row->Number;
    for (const auto &[engineName, internalName] : SpecialNamePairs)
        if (field.Equals(engineName, true) && !isFromFFmpeg)
            return internalName;
    return CommonNameOfField(field).Upper();
}

// Merges the global and the nested tags into one list of fields. The number pairs must be handled
// first, because the loop over the other tags has to know which names they have used up.
NTag FieldsOf(const TagRecord &record)
{
    NTag fields;
    XStrList numberNames;
    for (const NumberTag &row : NumberTagTriples) {
        // TRACK_NUMBER "3" and TOTAL_TRACKS "12" become "3/12". Further values of either tag are
        // ignored, and a total without a number gives no field.
        const XStrList numbers = record.ValuesOf(row.Number), totals = record.ValuesOf(row.Total);
        if (!numbers.IsEmpty())
            fields.Add(row.Name, totals.IsEmpty() ? numbers[0] : numbers[0] + L"/" + totals[0]);
        // Both names are set aside even if the pair gave no field, so that a lone total doesn't
        // appear as a field of its own.
        numberNames.Append({row.Number, row.Total});
    }
    for (const auto &[name, simpleTags] : record.GlobalTags) {
        XStrList values = record.ValuesOf(name);
        // A tag that has nothing but empty values thus gives no field.
        values.RemoveAll(L"");
        if (!name.IsEmpty() && !values.IsEmpty() && !numberNames.Find(name))
            fields.AddValues(name, values);
    }
    // Collecting by name first lets AddValues receive all nested values of a name in a single
    // call, wherever they are nested.
    std::map<XStr, XStrList> nestedValues;
    record.ForEachNested([&nestedValues](const SimpleTagRecord &nested) {
        if (!nested.Value.IsEmpty())
            nestedValues[nested.Name].Add(nested.Value);
    });
    for (const auto &[name, values] : nestedValues)
        fields.AddValues(name, values);
    // Matroska has ratings from 0 to 5, but earlier versions of this program have written 0 to 10.
    if (STInternalTag *const rating = fields.Find(L"RATING"); rating && rating->Value != L"10")
        rating->Value = ReadRating(rating->Value);
    // The rating above is looked up by its stored name, the dates below by field names, so the
    // renaming has to stand between them.
    UseFieldNames(fields);
    // Many files have no other date.
    if (const XStr released = fields.GetValue(ReleaseDate); !released.IsEmpty() && !fields.Contains(Year))
        fields.Add(Year, released);
    return fields;
}

// Reads the title of the segment, which most programs show instead of the TITLE tag.
XStr ReadSegmentTitle(const Segment &segment)
{
    // Stays empty if there is no Info or no Title in it. If there are several titles, the last one
    // counts.
    XStr title;
    segment.ForEachChildOf(Id::Info, [&](const Element &child) {
        if (child.Id == Id::Title)
            title = XStr::FromUTF8(segment.Reader().ReadUTF8(child));
    });
    return title;
}

// A title from the tags takes precedence over the segment title, and that over the track title,
// because each is added only if there is no title yet.
NTag ReadFields(const Segment &segment, const TagRecord &record)
{
    NTag fields = FieldsOf(record);
    for (const XStr &title : {ReadSegmentTitle(segment), record.TrackTitle})
        if (!title.IsEmpty() && !fields.Contains(L"title"))
            fields.Add(L"TITLE", title);
    return fields;
}

// Returns the content of a new Tracks element, without its header. All track entries are copied
// child by child and lose their names. The checksums are left out, too, because they would no
// longer match the shortened data.
XMem TracksWithoutName(const Segment &segment)
{
    XMem tracks;
    segment.ForEachChildOf(Id::Tracks, [&](const Element &track) {
        XMem data;
        if (track.Id == Id::TrackEntry)
            segment.Reader().ForEachChild(track, [&](const Element &child) {
                if (child.Id != Id::TrackName && child.Id != EBML::CRC32)
                    EBML::AppendBytes(data, segment.Reader().ReadElement(child));
            });
        if (track.Id == Id::TrackEntry)
            EBML::AppendElement(tracks, Id::TrackEntry, data);
    });
    return tracks;
}

// Decides whether "4/12" is stored whole or split, following what the file does already. If
// TRACK_NUMBER was "3", it becomes "4" and TOTAL_TRACKS "12". If it was "3/10", or the number has
// another tag name, the tag gets the whole "4/12" and the separate total is emptied. Without an
// old value, only files from ffmpeg get the whole text.
void SetNumber(TagRecord &record, const NumberTag &row, const XStr &internalName, const XStr &value)
{
    const XStrList old = record.ValuesOf(internalName);
    const bool isWhole =
        old.IsEmpty() ? record.IsFromFFmpeg : internalName != row.Number || old[0].Contains(L"/");
    // Without a slash, npos makes substr below return the whole value, and the total stays empty.
    const size_t slash = isWhole ? std::wstring::npos : value.Text().find(L'/');
    const XStr total = slash == std::wstring::npos ? L"" : value.Text().substr(slash + 1);
    record.SetValues(internalName, {XStr(value.Text().substr(0, slash)).c_str()});
    record.SetValues(row.Total, total.IsEmpty() ? XStrList() : XStrList{total.c_str()});
}

// A file can have the same field under several names, for example DATE and DATE_RECORDED, so the
// result is a list. Nested tags are not searched.
XStrList FindNamesInFile(const TagRecord &record, const XStr &field)
{
    XStrList names;
    for (const auto &[name, simpleTags] : record.GlobalTags)
        names.Add(name);
    return FindNamesOfField(names, field);
}

// Keeps the existing name of the field. Other programs write DATE instead of DATE_RECORDED; if that tag
// remained, it would hide the new value.
void SetField(TagRecord &record, const STInternalTag &element)
{
    const XStr &field = element.Name, &value = element.Value;
    // FieldsOf reads nested tags as well, so an old nested value that remained could show up again
    // next to the new one.
    record.RemoveNested(field);
    const XStrList old = FindNamesInFile(record, field);
    const XStr name = old.IsEmpty() ? NewInternalName(field, record.IsFromFFmpeg) : old[0];
    // An empty value clears every name of the field. Otherwise the first name is kept for the new
    // value and the others are cleared.
    for (const XStr &other : old)
        if (value.IsEmpty() || other != name)
            record.SetValues(other, {});
    // From here on, an empty value needs no further work except for the total of a number, since
    // the loop above has cleared the field's own names. Tempo and rating are converted to their
    // stored form; other fields may have several values.
    const NumberTag *const row = FindNumberTag(field);
    if (row && value.IsEmpty())
        record.SetValues(row->Total, {});
    else if (row)
        SetNumber(record, *row, name, value);
    else if (IsTempoField(field) && !value.IsEmpty())
        record.SetValues(name, {TempoWithoutUnit(value).c_str()});
    else if (field.Equals(L"Rating", true) && !value.IsEmpty())
        record.SetValues(name, {WriteRating(value).c_str()});
    else if (!value.IsEmpty())
        record.SetValues(name, ValuesOf(element));
}

// FieldsOf may have read the year from the release date. Then a new release date must not change the year,
// and a removed year must not return.
void SeparateDates(TagRecord &record, const XStr &year, const NTag &changes, const XStrList &removed)
{
    // A field counts as removed if it is listed or if the changes set it to an empty value.
    const auto isRemoved = [&](const XStr &name) {
        return removed.Find(name, true) || (changes.Contains(name) && changes.GetValue(name).IsEmpty());
    };
    // With a year tag of its own, or without any year, the two dates can't affect each other.
    if (year.IsEmpty() || !FindNamesInFile(record, Year).IsEmpty())
        return;
    // If the file has only DATE_RELEASED 2001 and the release date is set to 2010, the year 2001
    // first gets its own tag. If the year is to be removed as well, the later steps of Write clear
    // that tag again. If only the year is removed, the release date must go, because FieldsOf
    // would derive the year from it again.
    if (changes.Contains(ReleaseDate) || isRemoved(ReleaseDate))
        SetField(record, {Year, year, {}});
    else if (isRemoved(Year))
        SetField(record, {ReleaseDate, {}, {}});
}

// Returns the content of a new Info element: all old children except the checksum, which would be
// wrong, and the old title. An empty title means that no Title is written.
XMem InfoWithTitle(const Segment &segment, const XStr &title)
{
    XMem data;
    segment.ForEachChildOf(Id::Info, [&](const Element &child) {
        if (child.Id != Id::Title && child.Id != EBML::CRC32)
            EBML::AppendBytes(data, segment.Reader().ReadElement(child));
    });
    if (!title.IsEmpty())
        EBML::AppendString(data, Id::Title, title.ToUTF8());
    return data;
}

// Files written by ffmpeg have only a segment title. In other files, ffmpeg would read the album's TITLE
// instead.
void SetTitle(const Segment &segment, TagRecord &record, const STInternalTag &title,
              Replacements &replacements)
{
    // Must be read before the replacement is made, because it decides on both places: a segment
    // title is renewed only where one exists, and a file without one gets the tag.
    const bool isInSegment = !ReadSegmentTitle(segment).IsEmpty();
    if (!isInSegment || !record.IsFromFFmpeg || record.GlobalTags.contains(L"TITLE"))
        SetField(record, title);
    if (isInSegment)
        replacements[Id::Info] = InfoWithTitle(segment, JoinFieldValues(title));
    // ReadFields falls back to the track title, so an old one would return after the title has
    // been removed.
    if (!record.TrackTitle.IsEmpty())
        replacements[Id::Tracks] = TracksWithoutName(segment);
}

// Runs an update on a copy of the tag record and applies the result. The callback gets no access
// to the file for writing; it can only change the record and the replacements. If it throws,
// UpdateSegment isn't reached, the error is reported and the result is false.
bool writeTagsInternal(const XStr &path, const STNStdReport &report,
                       const std::function<void(const Segment &, TagRecord &, Replacements &)> &update)
try {
    XFile file;
    if (!file.OpenUpdateMedia(path)) {
        StdReportError(L"Couldn't write tags to file: " + GetLastErrorText(), report, "writeTagsInternal");
        return false;
    }
    const Segment segment(file, Segment::Purpose::Update);
    const TagRecord old = ReadTagRecord(segment);
    TagRecord record = old;
    Replacements replacements;
    update(segment, record, replacements);
    // The comparison with the old record keeps the Tags element untouched if, for example, only a
    // picture was changed.
    if (record != old)
        replacements[Id::Tags] = SerializeTagRecord(record);
    UpdateSegment(file, segment, replacements);
    return true;
} catch (const std::exception &error) {
    StdReportError(L"Couldn't update Matroska tags: " + XStr::FromUTF8(error.what()), report,
                   "writeTagsInternal");
    return false;
}

}   // namespace

// Clears the tag first, so that no fields of another file remain if this one can't be opened. The
// pictures have to come after the fields, because the assignment replaces the whole tag.
bool MatroskaTags::Read(const XStr &path, NTag &tag, const STNStdReport &report)
try {
    tag = {};
    XFile file;
    if (!file.OpenReadMedia(path)) {
        StdReportDamage(L"Couldn't read tags from file: " + GetLastErrorText(), report, "Read");
        return false;
    }
    const Segment segment(file, Segment::Purpose::Read);
    tag = ReadFields(segment, ReadTagRecord(segment));
    ReadPictures(segment, tag);
    return true;
} catch (const std::exception &error) {
    StdReportDamage(L"Couldn't parse Matroska tags: " + XStr::FromUTF8(error.what()), report, "Read");
    return false;
}

// Applies removals before changes. A name that is in both lists is treated as a change, so its new
// value remains.
bool MatroskaTags::Write(const XStr &path, const NTag &tag, const STNStdReport &report,
                         const XStrList &removed)
{
    return writeTagsInternal(
        path, report, [&](const Segment &segment, TagRecord &record, Replacements &replacements) {
            // This snapshot from before the update is what new values are compared with, even
            // after the record has been changed.
            const NTag old = ReadFields(segment, record);
            const auto set = [&](const STInternalTag &field) {
                const XStr &name = field.Name, &value = field.Value;
                // Skipping equal values keeps the stored form of fields that the caller merely
                // passes back.
                if (old.Contains(name) && old.GetValue(name) == value)
                    return;
                if (name.Equals(L"title", true))
                    SetTitle(segment, record, field, replacements);
                else
                    SetField(record, field);
                // The album is a TITLE tag, too. ffmpeg would show it instead of a title that only the
                // segment has.
                const bool needsTitleTag = old.Contains(L"title") && !removed.Find(L"title", true) &&
                                           !record.IsFromFFmpeg && !record.GlobalTags.contains(L"TITLE");
                if (name.Equals(L"album", true) && !value.IsEmpty() && needsTitleTag)
                    SetField(record, {L"title", old.GetValue(L"title"), {}});
            };
            NTag changes = tag;
            UseFieldNames(changes, CommonNames::Synonyms);   // an author must not replace the file's artist
            for (STInternalTag &field : changes.Tags) {
                // If the old value is "3/10", the new value "/12" becomes "3/12". If the field is
                // also listed as removed, the old number must not be brought back, so the value
                // stays "/12".
                if (!FindNumberTag(field.Name) || !field.Value.StartsWith(L"/") ||
                    removed.Find(field.Name, true))
                    continue;
                XStr number, total;   // a total without a number keeps the old number
                SplitNumberAndTotal(old.GetValue(field.Name), number, total);
                field.Value = number + field.Value;
            }
            // Must precede both loops below, since they may overwrite or clear the release date
            // from which the year was read.
            SeparateDates(record, old.GetValue(Year), changes, removed);
            // The caller may give a common name instead of a field name. It is translated if the
            // file has no field called that.
            for (const XStr &name : removed)
                if (!changes.Contains(name))
                    set({old.Contains(name) ? name : FieldOfCommonName(name), {}, {}});
            for (const STInternalTag &field : changes.Tags) {
                // Names that begin with an underscore are not stored as tags.
                if (!field.Name.IsEmpty() && !field.Name.StartsWith(L"_"))
                    set(field);
            }
            // ReplacePictures also handles the removed names. Without new pictures, RemovePictures
            // may be called only with a list that isn't empty, because an empty one means all
            // pictures.
            if (std::ranges::any_of(tag.Tags, IsAlbumArtName, &STInternalTag::Name))
                ReplacePictures(segment, tag, removed, replacements);
            else if (!removed.IsEmpty())
                RemovePictures(segment, removed, replacements);
        });
}

// With names, this is a Write that changes nothing and only removes.
bool MatroskaTags::Delete(const XStr &path, const XStrList &names, const STNStdReport &report)
{
    if (!names.IsEmpty())
        return Write(path, {}, report, names);
    return writeTagsInternal(path, report,
                             [](const Segment &segment, TagRecord &record, Replacements &replacements) {
                                 record.GlobalTags.clear();
                                 // The titles of the tracks and of the segment are outside the
                                 // tags. ReadFields would still find them after the tags have been
                                 // cleared.
                                 if (!record.TrackTitle.IsEmpty())
                                     replacements[Id::Tracks] = TracksWithoutName(segment);
                                 if (!ReadSegmentTitle(segment).IsEmpty())
                                     replacements[Id::Info] = InfoWithTitle(segment, {});
                                 RemovePictures(segment, {}, replacements);
                             });
}
