/*
 * Shows the tags of the disc's tracks as named fields and as table rows, and writes edits back to
 * the tracks. The values stay in the disc; the model only holds the row names, which refresh
 * adapts whenever the disc, the selection or the profile reports a change. Text from a box comes
 * in through metaEdit and text from a cell through setData, and both pass it to write, which
 * converts it and changes the tags through editField. That keeps the tags before and after the
 * edit for undo, while metaEdit remembers which tracks got a value that the others lack.
 */
#include "apps/ripper/state/metadata/fields.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/editing_form.h"
#include "apps/ripper/state/metadata/tag_changes.h"
#include "core/settings/global_options.h"
#include "tags/dates.h"
#include "ui/models/formatters.h"
#include "ui/models/item_roles.h"
#include "ui/models/text.h"

static bool isAlbumField(const XStr &field)
{
    return XStrList{L"Album", L"Album Artist", L"Disc"}.Find(field, true);
}

static bool isYear(const XStr &field)
{
    return field.Equals(L"year", true);
}

// Most discs have one value of these for all tracks. Other fields, such as the composer, differ.
static bool isUsuallyCommon(const XStr &field)
{
    return field.Equals(L"Genre", true) || isYear(field) || field.Equals(L"Artist", true);
}

MetadataFields::MetadataFields(ShownDisc &disc, const ProfileSettings &settings)
    : disc_(disc), settings_(settings)
{
    connect(&disc, &ShownDisc::trackListChanged, this, [this] {
        // The reset closes an open editor, whose text belongs to the previous disc.
        beginResetModel();
        names_.Clear();
        added_.Clear();
        endResetModel();
        // The kept edit and the partly edited tracks refer to tracks by index, so they mean
        // nothing on another disc.
        lastEdit_ = {};
        partlyEdited_.clear();
        // Recorded once per disc or replaced metadata, so that giving one track another year
        // doesn't change how isForWholeDisc treats the year afterwards.
        yearsDifferedAtFirst_ = isDifferentOnTracks(L"Year");
        refresh();
    });
    connect(&disc, &ShownDisc::metaReplaced, this, [this] {
        yearsDifferedAtFirst_ = isDifferentOnTracks(L"Year");
        lastEdit_ = {};
        partlyEdited_.clear();
    });
    // Connected before refresh, as Qt calls slots in the order of their connection. With added_
    // empty, refresh then removes a row that never got a value.
    connect(&disc, &ShownDisc::selectionChanged, this, [this] { added_.Clear(); });
    connect(&disc, &ShownDisc::metaChanged, this, &MetadataFields::refresh);
    connect(&disc, &ShownDisc::selectionChanged, this, &MetadataFields::refresh);
    connect(&settings, &ProfileSettings::profileChanged, this, &MetadataFields::refresh);
    refresh();
}

// A missing value counts as one of its own: "Rock" on some tracks and nothing on the others is a
// difference. Extra tracks are ignored.
bool MetadataFields::isDifferentOnTracks(const XStr &field) const
{
    std::set<XStr> values;
    for (const size_t index : disc_.withoutExtraTracks(disc_.allTracks()))
        values.insert(disc_.tracks()[index].tags.GetValue(field));
    return values.size() > 1;
}

XStr MetadataFields::placeholder(const XStr &field)
{
    // "genre" gives "<Various Genres>". As write refuses texts that contain this one, both have to
    // use this function.
    return isYear(field) ? XStr(L"<Various>") : L"<Various " + field.Left(1).Upper() + field.Mid(2) + L"s>";
}

// Only the view is shortened. The tags keep the full date until another year is written.
XStr MetadataFields::valueOfTrack(size_t index, const XStr &field) const
{
    const XStr value = disc_.tracks()[index].tags.GetValue(field);
    return showsOnlyYear_ && isYear(field) ? YearWithoutDate(value) : value;
}

XStr MetadataFields::shownValue(const XStr &field) const
{
    std::optional<XStr> shown;
    for (const size_t index : disc_.withoutExtraTracks(disc_.selectedOrAll())) {
        const XStr value = valueOfTrack(index, field);
        if (shown && value != *shown && !isAlbumField(field))
            return placeholder(field);
        // For an album field the loop runs on, so a later track overwrites the value of an earlier
        // one. Without any track, the result is empty.
        shown = value;
    }
    return toEditingForm(field, shown.value_or(XStr()));
}

// The year belongs to single tracks on a compilation, or if the tracks already came with different
// years.
bool MetadataFields::isForWholeDisc(const XStr &field) const
{
    return isAlbumField(field) || (isYear(field) && !disc_.isCompilation() && !yearsDifferedAtFirst_);
}

// Unlike isDifferentOnTracks, this counts extra tracks too, so a value on one of them is enough to
// prevent fillIfEmpty.
bool MetadataFields::isEmpty(const XStr &field) const
{
    return std::ranges::all_of(disc_.tracks(),
                               [&](const TrackInfo &track) { return track.tags.GetValue(field).IsEmpty(); });
}

bool MetadataFields::metaEdit(const XStr &field, const XStr &text)
{
    // The state before the edit has to be read ahead of the write, which changes all three
    // answers.
    const bool differed = shownValue(field) == placeholder(field);
    const bool wasEmpty = isEmpty(field), haveDiffered = isDifferentOnTracks(field);
    const bool isWritten = write(field, text, isForWholeDisc(field));
    if (!differed)
        lastEdit_ = {};   // the text box can undo it
    const std::vector<size_t> &selected = disc_.selectedTracks();
    // The first artist typed on a compilation is expected to be for its own tracks only, so it
    // isn't remembered as partial.
    const bool isSampler = field.Equals(L"Artist", true) && disc_.isCompilation() && wasEmpty;
    const bool mayBeForAll = wasEmpty || (selected.size() == 1 && isUsuallyCommon(field));
    // Remembers the tracks only if this edit made the difference. If all tracks have "Rock" and
    // "Jazz" is typed with only the third one selected, the field gets the list {2}.
    if (mayBeForAll && !isSampler && !haveDiffered && isDifferentOnTracks(field))
        partlyEdited_[field] = selected;
    else if (const auto edited = partlyEdited_.find(field);
             edited != partlyEdited_.end() && edited->second != selected)
        partlyEdited_.erase(edited);   // the others got a value of their own
    return isWritten;
}

std::optional<MetadataFields::PartialValue>
MetadataFields::findPartialValue(const std::vector<size_t> &tracks) const
{
    // Only the first match is returned, so the order of this list decides which field comes up
    // first.
    for (const XStr field : {L"Artist", L"Composer", L"Genre", L"Year", L"Comment"}) {
        const auto edited = partlyEdited_.find(field);
        if (edited == partlyEdited_.end())
            continue;
        // Splits the given tracks into those that got the typed value and the rest. Each group
        // must have exactly one value: {"Jazz"} and {"Rock"} qualify, while a rest of {"Rock",
        // "Pop"} was mixed on purpose or edited since. If the typed value reached all given
        // tracks, the rest is empty and nothing is reported.
        std::set<XStr> values, others;
        for (const size_t track : disc_.withoutExtraTracks(tracks))
            (std::ranges::count(edited->second, track) > 0 ? values : others)
                .insert(valueOfTrack(track, field));
        if (values.size() != 1 || others.size() != 1 || values == others || values.begin()->IsEmpty())
            continue;
        // A longer artist that shares a common one with the others is a guest credit of these
        // tracks, and not a correction meant for all.
        const XStr &value = *values.begin(), &other = *others.begin();
        const bool hasGuest = field == L"Artist" && !other.IsEmpty() &&   // as in "Ann feat. Bob"
                              value.Length() > other.Length() &&
                              !CommonArtist({value.c_str(), other.c_str()}).IsEmpty();
        if (!hasGuest)
            return PartialValue{field, listNumbers(edited->second), toEditingForm(field, value),
                                toEditingForm(field, other)};
    }
    return {};
}

void MetadataFields::keepPartialValue(const PartialValue &partial)
{
    partlyEdited_.erase(partial.field);
}

// With "Ann" on one track and "Bob" on the others, all tracks first get "Bob" and then "Ann". Both
// texts are in editing form, as write expects.
void MetadataFields::giveToAllTracks(const PartialValue &partial)
{
    // The album artist only follows if all tracks had the old one.
    write(partial.field, partial.others, true);
    write(partial.field, partial.value, true);
    partlyEdited_.erase(partial.field);
}

XStrList MetadataFields::mistypedYears(const std::vector<size_t> &tracks) const
{
    constexpr const wchar_t *field = L"Year";
    XStrList years;
    for (const size_t track : tracks) {
        const NTag &tags = disc_.tracks()[track].tags;
        const XStr year = tags.GetValue(field);
        // Only texts typed by the user are reported, and each just once, however many tracks have
        // it. Confirmed ones in keptYears_ stay confirmed for later discs too.
        if (isTypedText(tags, field, year) && !ContainsYear(year) && !keptYears_.Find(year) &&
            !years.Find(year))
            years.Add(year);
    }
    return years;
}

void MetadataFields::completeArtists()
{
    // "Various Artists" names no performer, so it is not copied to a track.
    disc_.editTags([](TrackTags &tags) {
        for (NTag &tag : tags)
            if (const XStr albumArtist = tag.GetValue(L"Album Artist");
                tag.GetValue(L"Artist").IsEmpty() && !albumArtist.IsEmpty() && !IsVariousArtists(albumArtist))
                tag.SetValue(L"Artist", albumArtist);
    });
    XStrList artists;
    std::map<XStr, size_t> counts;
    for (const size_t track : disc_.withoutExtraTracks(disc_.allTracks())) {
        const XStr artist = disc_.tracks()[track].tags.GetValue(L"Artist");
        artists.Add(artist);
        ++counts[artist];
    }
    const auto &[main, count] = *std::ranges::max_element(counts, {}, &std::pair<const XStr, size_t>::second);
    // At least 70 percent, in whole numbers: 7 of 10 tracks pass with 70 >= 70, but 8 of 12 fail
    // with 80 >= 84.
    const bool isMost = count * 10 >= artists.Count() * 7;   // as for the artists of a lookup
    // If the artists have one in common, nothing is filled in here. An album artist that any track
    // already has stays as well.
    if (isMost && !main.IsEmpty() && CommonArtist(artists).IsEmpty())
        fillIfEmpty(L"Album Artist", toEditingForm(L"Album Artist", main));
}

void MetadataFields::undo(const Edit &edit)
{
    lastEdit_ = {};
    // Applies the way back from after to before to the current tags, instead of replacing them
    // with the old copy.
    disc_.editTags([&](TrackTags &tags) {
        for (size_t i = 0; i < tags.size(); ++i)
            applyTagChanges(edit.after[i], edit.before[i], tags[i]);
    });
}

void MetadataFields::undoLastEdit()
{
    // Taken out first, because undo clears lastEdit_ and would otherwise empty the edit that it is
    // reading. The edit is gone even if the conditions below fail.
    const Edit last = std::exchange(lastEdit_, {});
    const auto valueOf = [&](const NTag &tag) { return tag.GetValue(last.field); };
    // The list of tracks may have changed the field since.
    if (isEditable_ && !last.after.empty() &&
        std::ranges::equal(last.after, disc_.tags(), {}, valueOf, valueOf))
        undo(last);
}

// Copies the tags of all tracks around the edit, since an edit may also change other fields, such
// as the album artist. Only one edit is kept, and the next one replaces it.
void MetadataFields::editField(const XStr &field, const std::function<void(TrackTags &)> &edit)
{
    TrackTags before = disc_.tags();
    disc_.editTags(edit);
    lastEdit_ = {field, std::move(before), disc_.tags()};
}

void MetadataFields::fillIfEmpty(const XStr &field, const XStr &text)
{
    if (isEmpty(field))
        write(field, text, true);
}

void MetadataFields::fillFromSearch(const XStr &field, const XStr &text)
{
    // A lookup may have found the same name. It is no longer that of the search then.
    const bool hasFoundNames = disc_.trackList()->metaSource != L"User";
    // One value is enough to keep the field, unless it came from a search and the metadata is
    // still the user's own.
    const bool isKept = std::ranges::any_of(disc_.tracks(), [&](const TrackInfo &track) {
        return !track.tags.GetValue(field).IsEmpty() && (hasFoundNames || !IsSearchText(track.tags, field));
    });
    if (isKept || text.IsEmpty() || !write(field, text, true))
        return;
    // The write has marked the text as typed. Moving that to the search mark lets a later search
    // replace it.
    disc_.editTags([&](TrackTags &tags) {
        for (NTag &tag : tags)
            tag.SetValue(SearchTextMark(field), tag.TakeValue(TypedTextMark(field)));
    });
}

bool MetadataFields::write(const XStr &field, const XStr &text, bool toAll)
{
    // The placeholder only stands for different values, and the new row has no field name yet, so
    // neither may reach the tags.
    if (field == newFieldName || text.Contains(placeholder(field)))
        return false;
    const XStr value = fromEditingForm(field, isMultiLine(field) ? text : tidyInput(field, toQ(text)));
    // For a sampler, that means the album, and its tracks keep their artists. One of them may still be
    // selected, so that the box shows its artist.
    if (field.Equals(L"Artist", true) && IsVariousArtists(value) && isDifferentOnTracks(field))
        return write(L"Album Artist", text, true);
    std::vector<size_t> tracks = toAll ? disc_.allTracks() : disc_.selectedOrAll();
    // Tracks that already have the value are skipped. If none remains, no edit is recorded, the
    // last one can still be undone, and the result is false.
    std::erase_if(tracks, [&](size_t index) { return disc_.tracks()[index].tags.GetValue(field) == value; });
    if (!tracks.empty())
        editField(field, [&](TrackTags &tags) {
            // The functions below find out what has changed by comparing with this copy.
            const TrackTags before = tags;
            for (const size_t index : tracks)
                tags[index].SetValue(field, value);
            // Comes before the album artist follows, so that only the entered field is marked as
            // typed, and not the one derived from it.
            markTypedTexts(before, tags);
            if (field.Equals(L"Artist", true))
                updateAlbumArtist(disc_, tags);
            if (field.Equals(L"Album Artist", true))   // from now on, it doesn't follow the artist
                for (NTag &tag : tags)
                    tag.SetValue(EditedMark(field), L"1");
            updateCompilation(before, tags);
        });
    return !tracks.empty();
}

// A field that already shows several lines also counts, or tidyInput would join them when it is
// edited.
bool MetadataFields::isMultiLine(const XStr &field) const
{
    return mayHaveSeveralLines(field) || shownValue(field).Contains(L"\n");
}

// Goes to the disc directly and not through editField, so undoLastEdit doesn't cover it.
void MetadataFields::setCompilation(bool isCompilation)
{
    disc_.editTags([&](TrackTags &tags) {
        SetCompilation(tags, isCompilation);
        for (NTag &tag : tags)
            tag.SetValue(EditedMark(L"Compilation"), L"1");
    });
}

bool MetadataFields::shouldShowClassicalTags() const
{
    return std::ranges::any_of(disc_.tracks(), [](const TrackInfo &track) {
        return XStrList{L"opera", L"classical"}.Find(track.tags.GetValue(L"Genre"), true);
    });
}

QString MetadataFields::listNumbers(const std::vector<size_t> &tracks) const
{
    std::vector<int64_t> numbers;
    // Turns indexes into the numbers that the user sees: with an offset of 12, the disc's track 1
    // is listed as 13.
    for (const size_t track : tracks)
        numbers.push_back(disc_.tracks()[track].number + disc_.trackNumberOffset());
    return formatNumbers(numbers);
}

QString MetadataFields::heading() const
{
    const std::vector<size_t> selected = disc_.selectedOrAll();
    if (selected.empty())
        return "No disc";
    // A disc with a single track gets its number instead, even if nothing is selected.
    if (selected.size() == disc_.tracks().size() && selected.size() > 1)
        return "Meta Data for All Tracks";
    return (selected.size() == 1 ? "Meta Data for Track " : "Meta Data for Tracks ") + listNumbers(selected);
}

XStrList MetadataFields::listedNames() const
{
    const std::vector<size_t> selected = disc_.selectedOrAll();
    XStrList hidden = {L"", L"track", L"rating", L"corrivexdiscid", L"corrivexresult"};
    // Titles and ISRCs belong to one track, so a common row for several would be of no use.
    if (selected.size() > 1)
        hidden.Append({L"title", L"isrc"});
    // These apply to the whole disc, and are only offered while all of its tracks are covered.
    if (selected.size() < disc_.tracks().size())
        hidden.Append({L"upc", L"album", L"album artist", L"disc"});
    XStrList names;
    for (const size_t index : selected)
        for (const STInternalTag &element : disc_.tracks()[index].tags.Tags)
            if (!element.Name.StartsWith(L"_") && !hidden.Find(element.Name, true) &&
                !names.Find(element.Name))
                names.Add(element.Name);
    // The position in this list is the row that refresh gives to the field.
    names.Sort(true);
    return names;
}

// Rows are added, moved and removed one by one, so that an open editor and the selection stay with their
// fields.
void MetadataFields::refresh()
{
    showsOnlyYear_ = settings_.profile().tagOptYearNoDate();
    const XStrList wanted = listedNames();
    // The new field has got its value, so its row is now an ordinary one and needs no protection
    // from removal.
    if (wanted.Find(added_))
        added_.Clear();
    // Runs from the end, so that a removal doesn't shift the rows that are still to be checked.
    for (size_t row = names_.Count(); row-- > 0;) {
        if (wanted.Find(names_[row]) || names_[row] == added_)
            continue;
        beginRemoveRows({}, static_cast<int>(row), static_cast<int>(row));
        names_.RemoveAt(row);
        endRemoveRows();
    }
    // After each step, the rows up to this one match the wanted names, so a row can only move up.
    // With rows Artist, Year, Mood and wanted Artist, Mood, Year, step 1 finds Mood at 2 and moves
    // it to 1, which leaves Year in its place.
    for (size_t at = 0; at < wanted.Count(); ++at) {
        const int row = static_cast<int>(at);
        if (size_t old = 0; !names_.Find(wanted[at], false, &old)) {
            beginInsertRows({}, row, row);
            names_.InsertAt(row, wanted[at]);
            endInsertRows();
        } else if (old != at) {   // a field that was added by hand is at the end
            beginMoveRows({}, static_cast<int>(old), static_cast<int>(old), {}, row);
            names_.RemoveAt(old);
            names_.InsertAt(row, wanted[at]);
            endMoveRows();
        }
    }
    if (!names_.IsEmpty())
        Q_EMIT dataChanged(index(0, ValueColumn), index(rowCount() - 1, ValueColumn));
    Q_EMIT refreshed();
}

// There is at most one unnamed row; a second call returns the first one. Setting added_ keeps it
// alive in refresh, as no tag has that name.
int MetadataFields::addRow()
{
    if (size_t present = 0; names_.Find(newFieldName, false, &present))
        return static_cast<int>(present);
    const int row = rowCount();
    beginInsertRows({}, row, row);
    names_.Add(newFieldName);
    added_ = newFieldName;
    endInsertRows();
    return row;
}

void MetadataFields::deleteRow(int row)
{
    if (row < 0 || row >= rowCount())
        return;
    // Otherwise refresh would keep the row, although its field is gone.
    if (names_[static_cast<size_t>(row)] == added_)
        added_.Clear();
    // A copy, because names_ may change while the tags are edited. The row itself is removed by
    // refresh, and tracks that aren't selected keep the field.
    const XStr name = names_[static_cast<size_t>(row)];
    editField(name, [&](TrackTags &tags) {
        for (const size_t index : disc_.selectedOrAll())
            tags[index].RemoveByName(name);
    });
}

int MetadataFields::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(names_.Count());
}

QStringList MetadataFields::suggestions(const QModelIndex &index) const
{
    if (index.column() == ValueColumn)
        return names_[static_cast<size_t>(index.row())].Equals(L"genre", true) ? standardGenres()
                                                                               : QStringList();
    QStringList names;   // also of fields that have a row, or "artist" would become "Artist Sort"
    for (const XStr &field : QXGlobalOptions::standardMetaFields())
        if (!field.Equals(L"track", true))
            names << toQ(field);
    return names;
}

QVariant MetadataFields::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const XStr &name = names_[static_cast<size_t>(index.row())];
    const bool isName = index.column() == NameColumn;
    switch (role) {
    case Qt::EditRole:
        // The editor starts empty, so that the placeholder isn't taken for text to be edited.
        if (!isName && shownValue(name) == placeholder(name))
            return QString();
        [[fallthrough]];
    case Qt::DisplayRole:
        return toQ(isName ? name : shownValue(name));
    case ToneRole:
        return static_cast<int>(isName ? Tone::Secondary : Tone::Normal);
    case PlaceholderRole:
        return isName ? name == newFieldName : shownValue(name) == placeholder(name);
    case DetailRole:
        return isName ? QString() : unwrittenNote(name, settings_.profile().queryString(L"WriteTagElements"));
    case MultiLineRole:
        return !isName && isMultiLine(name);
    case SuggestionsRole: {
        const QStringList texts = suggestions(index);
        return texts.isEmpty() ? QVariant() : texts;
    }
    default:
        return {};
    }
}

bool MetadataFields::setData(const QModelIndex &index, const QVariant &value, int)
{
    const XStr name = names_[static_cast<size_t>(index.row())];
    // Unchanged text must not be written: if the box shows "1999" for a value with a full date,
    // confirming it would otherwise delete the date.
    if (index.column() == ValueColumn)
        return toX(value.toString()) != shownValue(name) &&
               write(name, toX(value.toString()), isForWholeDisc(name));   // the heading names the tracks
    // The field is stored when its value is entered. Names that start with "_" are reserved for internal
    // data.
    XStr typed = toX(value.toString().trimmed());
    if (typed.IsEmpty() || typed.StartsWith(L"_") || typed.Equals(name, true))
        return false;
    // Follows its row when another is removed: if this one is row 5 and row 2 goes, the cell is in
    // row 4 afterwards.
    const QPersistentModelIndex cell = index;
    // If the field has a row, the new one replaces it, so that its value is typed next.
    if (size_t present = 0; names_.Find(typed, true, &present)) {
        // Keeps the spelling of the existing field, so that "genre" doesn't become a second field
        // beside "Genre".
        typed = names_[present];
        beginRemoveRows({}, static_cast<int>(present), static_cast<int>(present));
        names_.RemoveAt(present);
        endRemoveRows();
    }
    // No tag has changed yet. Until a value is entered, added_ is what keeps refresh from removing
    // the row.
    names_[static_cast<size_t>(cell.row())] = added_ = typed;
    Q_EMIT dataChanged(cell, cell.sibling(cell.row(), ValueColumn));
    return true;
}

Qt::ItemFlags MetadataFields::flags(const QModelIndex &index) const
{
    // Only the unnamed row accepts a name. Fields that have one can't be renamed, since setData
    // would change the row but not the tags.
    const bool canEdit = index.column() == ValueColumn ||
                         (index.isValid() && names_[static_cast<size_t>(index.row())] == newFieldName);
    return QAbstractTableModel::flags(index) |
           (isEditable_ && canEdit ? Qt::ItemIsEditable : Qt::NoItemFlags);
}
