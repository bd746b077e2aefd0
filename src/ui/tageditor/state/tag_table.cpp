/*
 * Shows the tags of several files as one table, with the text entries first and the pictures below
 * them. importState() builds the rows, the edit methods change only these, and mergeState()
 * applies the result to the files. Each edit is recorded with its row number, which is valid only
 * if changes are undone from the last to the first. edits() takes a copy of this state, with which
 * importState() can continue after the files were read again.
 */
#include "ui/tageditor/state/tag_table.h"

#include "artwork/tag_artwork.h"
#include "core/settings/global_options.h"
#include "tags/common_names.h"
#include "tags/id3/id3v2.h"
#include "tags/name_lists.h"
#include "tags/rating.h"
#include "ui/models/formatters.h"
#include "ui/models/item_roles.h"
#include "ui/models/text.h"

#include <QRegularExpression>
#include <QSet>

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <ranges>

namespace
{

// Shown for an entry without a name, and refused as a name by nameNewEntry().
constexpr const wchar_t *UnnamedText = L"<edit>";

bool isCompilation(const ZKTEditTagsEntry &entry)
{
    return entry.name.Equals(L"compilation", true);
}

bool isNamedRating(const ZKTEditTagsEntry &entry)
{
    return entry.name.Equals(L"rating", true);
}

bool isMultiLine(const ZKTEditTagsEntry &entry)
{
    return entry.name.Contains(L"lyrics", true) || entry.name.Contains(L"comment", true) ||
           entry.displayValue().Contains(L"\n");
}

// A text from a file can have millions of letters. A cell shows only the first ones.
constexpr int64_t MaxShownLetters = 10'000;
constexpr int64_t MaxEditedLetters = 200'000;   // a field that holds more reacts late to each key

ZKTEditTagsEntry shownPart(const ZKTEditTagsEntry &entry)
{
    // Cutting comes first, so that only the short part is converted for display.
    return {entry.name, entry.value.Left(MaxShownLetters), entry.hasSeveralValues};
}

bool hasFrontCover(const ZKTEditTagsIntermediate &file)
{
    return replaceableArtworkTypes(file.artwork).Find(FrontCoverType);
}

// Rejects names that begin with "_", which the engine uses internally.
bool nameNewEntry(ZKTEditTagsEntry &entry, const XStr &name)
{
    if (!entry.name.IsEmpty() || name.IsEmpty() || name == UnnamedText || name.StartsWith(L"_"))
        return false;
    // Kept as typed, because the next line replaces the whole entry and the text must be read
    // again under its new name.
    const XStr typed = entry.displayValue();
    entry = {name, {}};
    // The name determines whether ";" separates values, and whether a number means stars.
    entry.setDisplayValue(isNamedRating(entry) ? RatingFromStars(typed) : typed);
    return true;
}

// Returns a title for each file if the text is a list of as many lines, which was pasted for an album. The
// files need different track numbers, since their names may sort otherwise. The numbers and lengths of a
// table are left out.
std::vector<XStr> splitTitles(const XStr &text, EditStates files)
{
    // "1. Intro", "01) Intro" and "1", a tab and "Intro" all lose their number, but "7 Seconds"
    // has only a space after it and stays. "Intro (3:45)" and "Intro 1:02:03" lose their length.
    static const QRegularExpression lineBreaks("[\r\n]+"), number("^\\s*\\d{1,3}([.)]\\s+|[.)]?\\t)"),
        length("\\s+\\(?(\\d{1,2}:)?\\d{1,2}:\\d\\d\\)?\\s*$");
    QStringList titles = toQ(text).split(lineBreaks, Qt::SkipEmptyParts);
    if (titles.size() < 2 || titles.size() != std::ssize(files))
        return {};
    std::map<std::pair<int64_t, int64_t>, size_t> places;   // by disc and track
    for (size_t i = 0; const ZKTEditTagsIntermediate &file : files)
        places[{file.metadata.GetValue(L"Disc").ToInt64(), file.metadata.GetValue(L"Track").ToInt64()}] = i++;
    // Files with the same disc and track share one place, so the order of the lines would be
    // ambiguous.
    if (places.size() < files.size())
        return {};
    for (const QRegularExpression &column : {number, length}) {
        QStringList others = titles;
        // Tried on a copy, which is used only if each line has the column and the remaining titles
        // aren't all equal.
        others.replaceInStrings(column, "");
        // In "1. Satz" and "2. Satz", the numbers belong to the titles.
        const bool isColumn = titles.filter(column).size() == titles.size();
        if (isColumn && QSet(others.begin(), others.end()).size() > 1)
            titles = std::move(others);
    }
    std::vector<XStr> found(files.size());
    // The map is sorted by disc and track, and its values are the positions in the file list. If
    // the files have tracks 2 and 1, the first line goes to the second file.
    for (qsizetype line = 0; const size_t place : places | std::views::values)
        found[place] = toX(titles[line++].simplified());
    return found;
}

}   // namespace

std::shared_ptr<const TagTableModel::Edits> TagTableModel::edits() const
{
    return std::make_shared<Edits>(Edits{entries_, removedNames_, rowChanges_, pictures_, importedPictures_});
}

void TagTableModel::importState(EditStates files, const std::shared_ptr<const Edits> &continued)
{
    beginResetModel();
    // For pictures alone, the text entries stay as they are.
    if (!albumArtOnly_) {
        fixedFields_.Clear();
        LoadDefaultTagEditFields(fixedFields_);
        entries_ = makeEntries(files, &ZKTEditTagsIntermediate::metadata, fixedFields_);
    }
    removedNames_.Clear();
    rowChanges_.clear();
    replaceableTypes_.Clear();
    std::vector<ArtworkList> lists;
    size_t covers = 0;
    for (const ZKTEditTagsIntermediate &file : files) {
        lists.push_back(file.artwork);
        replaceableTypes_.Append(replaceableArtworkTypes(file.artwork), false);
        covers += hasFrontCover(file);
    }
    // True if 3 of 5 files have a front cover, but not for 0 or 5 of them.
    areCoversMissing_ = covers > 0 && covers < files.size();
    // A new cover then goes only to the files without one, so it replaces none.
    if (areCoversMissing_)
        replaceableTypes_.RemoveAll(FrontCoverType);
    pictures_ = importedPictures_ = QXArtworkElem::mergeMultiFileArtList(lists);
    // The rows come from the earlier edits, but the replaceable types and missing covers above
    // describe the files as they are now.
    if (continued) {
        entries_ = continued->entries;
        removedNames_ = continued->removedNames;
        rowChanges_ = continued->rowChanges;
        pictures_ = continued->pictures;
        importedPictures_ = continued->importedPictures;   // an update may have read others since then
    }
    endResetModel();
}

std::vector<XStr> TagTableModel::listedTitles(EditStates files) const
{
    const ZKTEditTagsEntry *const title = entryAt(findEntry(L"Title"));
    return title && title->shouldWrite() ? splitTitles(title->value, files) : std::vector<XStr>();
}

void TagTableModel::mergeState(EditStates files) const
{
    ArtworkList shared = pictures_, withoutCover;
    // The row that stands for differing pictures isn't a picture to write.
    std::erase_if(shared, std::mem_fn(&QXArtworkElem::isDifferentArtworks));
    std::ranges::remove_copy_if(shared, std::back_inserter(withoutCover),
                                std::mem_fn(&QXArtworkElem::isFrontCover));
    const ZKTEditTagsEntry *const title = entryAt(findEntry(L"Title"));
    // Found before the loop, which may write new disc and track numbers, by which the lines are
    // assigned to the files.
    const std::vector<XStr> titles = listedTitles(files);
    for (ZKTEditTagsIntermediate &file : files) {
        // Removing comes before writing, so that a field that was removed and entered anew gets
        // its new value.
        for (const XStr &name : removedNames_)
            file.metadata.RemoveByName(name);
        for (const ZKTEditTagsEntry &entry : entries_)
            if (entry.shouldWrite())
                file.setValue(entry.name, entry.value, entry.hasSeveralValues);
        // Replaces the whole pasted list, which the loop above has just written as the title.
        if (!titles.empty())
            file.setValue(title->name, titles[&file - files.data()], title->hasSeveralValues);
        if (!arePicturesEdited())
            continue;   // a file without picture types must not get those of others, and count as edited
        // Without a row for differing pictures, the table holds the complete list. Otherwise each
        // file keeps its own pictures and gets the others added, but no second front cover if only
        // some files lack one.
        if (!keepsOwnPictures())
            file.artwork = shared;
        else
            addPictures(file.artwork, areCoversMissing_ && hasFrontCover(file) ? withoutCover : shared);
    }
}

XStrList TagTableModel::editedFields() const
{
    XStrList fields = removedNames_;
    for (const ZKTEditTagsEntry &entry : entries_)
        if (entry.shouldWrite())
            fields.Add(entry.name);
    return fields;
}

// Returns null for picture rows and for -1, so the result of findEntry() can be passed directly.
// The pointer is valid until an entry is added or removed.
const ZKTEditTagsEntry *TagTableModel::entryAt(int row) const
{
    return row >= 0 && row < rowArtworkBase() ? &entries_[row] : nullptr;
}

int TagTableModel::findEntry(const XStr &name) const
{
    const auto found = std::ranges::find_if(
        entries_, [&](const ZKTEditTagsEntry &entry) { return entry.name.Equals(name, true); });
    return found == entries_.end() ? -1 : static_cast<int>(found - entries_.begin());
}

// As findEntry, also for other names of the field. Writing "Publisher" to an MP3 file replaces its "Label".
int TagTableModel::findSameField(const XStr &name) const
{
    // An exact name goes before a row that has another name for the same field.
    if (const int row = findEntry(name); row >= 0)
        return row;
    const XStr field = TagID3v2::FieldOfName(name);
    const auto found = std::ranges::find_if(entries_, [&](const ZKTEditTagsEntry &entry) {
        return TagID3v2::FieldOfName(entry.name).Equals(field, true);
    });
    return found == entries_.end() ? -1 : static_cast<int>(found - entries_.begin());
}

int TagTableModel::findUnnamedValue() const
{
    const auto found = std::ranges::find_if(entries_, [](const ZKTEditTagsEntry &entry) {
        return entry.name.IsEmpty() && !entry.value.IsEmpty();
    });
    return found == entries_.end() ? -1 : static_cast<int>(found - entries_.begin());
}

XStr TagTableModel::findValue(const XStr &name) const
{
    const ZKTEditTagsEntry *const entry = entryAt(findEntry(name));
    // A missing field and an empty one give the same result.
    return entry ? entry->value : XStr();
}

// A value that stars can't show is edited as text.
bool TagTableModel::isRating(int row) const
{
    const ZKTEditTagsEntry *const entry = entryAt(row);
    if (!entry || !isNamedRating(*entry))
        return false;
    bool isNumber = false;
    const uint rating = toQ(entry->value).toUInt(&isNumber);
    // "7" can be shown as stars, "11" and "4.5" can't. An empty value counts as a rating, so that
    // stars can be set.
    return entry->value.IsEmpty() || (isNumber && rating <= 10);
}

bool TagTableModel::isTooLongToEdit(int row) const
{
    return entries_[row].value.Length() > MaxEditedLetters;
}

int TagTableModel::addNewEntry()
{
    // The new entry goes below the last text, which moves the pictures down by one row.
    const int row = rowArtworkBase();
    beginInsertRows({}, row, row);
    rowChanges_.push_back({RowChange::Added, row});
    entries_.emplace_back();
    endInsertRows();
    Q_EMIT edited();
    return row;
}

void TagTableModel::removeNewEntry(int row)
{
    const ZKTEditTagsEntry *const entry = entryAt(row);
    if (!entry || !entry->name.IsEmpty() || !entry->value.IsEmpty())
        return;
    // Undoing the addition leaves no trace of the unused row. If other changes followed, the
    // removal becomes a change of its own.
    if (canUndoRowChange() && rowChanges_.back().kind == RowChange::Added && rowChanges_.back().row == row)
        undoRowChange();
    else
        tryRemoveRow(row);
}

const QXArtworkElem *TagTableModel::pictureAt(int row) const
{
    return row >= rowArtworkBase() && row < rowCount() ? &pictures_[row - rowArtworkBase()] : nullptr;
}

bool TagTableModel::keepsOwnPictures() const
{
    // Once the user removes that row, mergeState() replaces the pictures of all files with those
    // of the table.
    return std::ranges::any_of(pictures_, &QXArtworkElem::isDifferentArtworks);
}

XStrList TagTableModel::replaceableTypes() const
{
    return keepsOwnPictures() ? replaceableTypes_ : XStrList();
}

bool TagTableModel::addsMissingCovers() const
{
    return keepsOwnPictures() && areCoversMissing_;
}

void TagTableModel::addPicture(QXArtworkElem picture)
{
    const int row = rowCount();
    beginInsertRows({}, row, row);
    rowChanges_.push_back({RowChange::Added, row});
    pictures_.push_back(std::move(picture));
    endInsertRows();
    Q_EMIT edited();
}

void TagTableModel::setPictureType(int row, const XStr &type)
{
    if (!pictureAt(row) || pictureAt(row)->artDescription == type)
        return;
    // Must come before the change, since it stores the old picture for undoing.
    rowChanges_.push_back({RowChange::Changed, row, {}, *pictureAt(row)});
    pictures_[row - rowArtworkBase()].artDescription = type;
    Q_EMIT dataChanged(index(row, NameColumn), index(row, ValueColumn));
    Q_EMIT edited();
}

void TagTableModel::clearPictures()
{
    // Removes from the end, where the pictures are. Each removal is recorded separately, so three
    // pictures take three steps to undo.
    while (!pictures_.empty())
        tryRemoveRow(rowCount() - 1);
}

void TagTableModel::clearRow(int row)
{
    const ZKTEditTagsEntry *const entry = entryAt(row);
    // Pictures and unnamed entries have no field that could stay with an empty value, so their row
    // goes.
    if (!entry || entry->name.IsEmpty())
        return tryRemoveRow(row);
    const ZKTEditTagsEntry before = *entry;
    if (entries_[row].setDisplayValue({}))
        emitEntryChanged(row, before);
}

void TagTableModel::tryRemoveRow(int row)
{
    const ZKTEditTagsEntry *const entry = entryAt(row);
    // Its row stays and only the value goes. Fixed fields need a name, since clearRow() sends
    // unnamed rows back here.
    if (entry && entry->isFixedField)
        return clearRow(row);
    if (!entry && !pictureAt(row))
        return;
    beginRemoveRows({}, row, row);
    if (entry) {
        rowChanges_.push_back({RowChange::Removed, row, *entry});
        // Copied, since the entry is gone after the next line.
        const XStr name = entry->name;
        entries_.erase(entries_.begin() + row);
        if (findEntry(name) < 0)   // unless another row has the same field
            removedNames_.Add(name);
    } else {
        rowChanges_.push_back({RowChange::Removed, row, {}, *pictureAt(row)});
        pictures_.erase(pictures_.begin() + (row - rowArtworkBase()));
    }
    endRemoveRows();
    Q_EMIT edited();
}

// Returns the row that was restored, or -1 if an added row went or there was nothing to undo.
int TagTableModel::undoRowChange()
{
    if (rowChanges_.empty())
        return -1;
    // Taken out before pop_back() destroys the record.
    const auto [kind, row, entry, picture] = std::move(rowChanges_.back());
    rowChanges_.pop_back();
    if (kind == RowChange::Changed && entry) {
        entries_[row] = *entry;
        Q_EMIT dataChanged(index(row, NameColumn), index(row, ValueColumn));
        Q_EMIT edited();
        return row;
    }
    if (kind != RowChange::Removed) {   // a changed picture, too, since its row needs new controls
        beginRemoveRows({}, row, row);
        // All later changes are already undone, so the row number again means the same entry or
        // picture as when it was recorded.
        if (entryAt(row))
            entries_.erase(entries_.begin() + row);
        else
            pictures_.erase(pictures_.begin() + (row - rowArtworkBase()));
        endRemoveRows();
    }
    if (kind != RowChange::Added) {
        beginInsertRows({}, row, row);
        if (entry) {
            // The same test as in tryRemoveRow(): if no other row has the field, its removal added
            // the name, which is now the last one. It must run before the entry is inserted, or it
            // would find that one.
            if (findEntry(entry->name) < 0)
                removedNames_.RemoveAt(removedNames_.Count() - 1);
            entries_.insert(entries_.begin() + row, *entry);
        } else {
            pictures_.insert(pictures_.begin() + (row - rowArtworkBase()), picture);
        }
        endInsertRows();
    }
    Q_EMIT edited();
    return kind == RowChange::Added ? -1 : row;
}

void TagTableModel::emitEntryChanged(int row, const ZKTEditTagsEntry &before)
{
    // The entry has already changed, so the caller passes a copy from before.
    rowChanges_.push_back({RowChange::Changed, row, before});
    Q_EMIT dataChanged(index(row, NameColumn), index(row, ValueColumn));
    Q_EMIT edited();
}

int TagTableModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(entries_.size() + pictures_.size());
}

QVariant TagTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole)
        return {};
    return section == NameColumn ? "Field" : "Value";
}

QVariant TagTableModel::data(const QModelIndex &index, int role) const
{
    if (const ZKTEditTagsEntry *const entry = entryAt(index.row()))
        return index.column() == NameColumn ? nameData(*entry, role) : valueData(index.row(), role);
    const QXArtworkElem *const picture = pictureAt(index.row());
    return picture && role == Qt::AccessibleTextRole ? toQ(picture->artDescription) : QVariant();
}

QVariant TagTableModel::nameData(const ZKTEditTagsEntry &entry, int role) const
{
    switch (role) {
    case Qt::DisplayRole:
        return toQ(entry.name.IsEmpty() ? UnnamedText : entry.name);
    case Qt::EditRole:
        return toQ(entry.name);
    case Qt::TextAlignmentRole:   // level with the first line of its value
        return static_cast<int>(Qt::AlignLeft | Qt::AlignTop);
    case ToneRole:
        return static_cast<int>(Tone::Secondary);
    case PlaceholderRole:
        return entry.name.IsEmpty();
    case SuggestionsRole: {
        // Offers only fields that have no row yet.
        XStrList names = QXGlobalOptions::standardMetaFields();
        for (const ZKTEditTagsEntry &other : entries_)
            names.RemoveAll(other.name, true);
        return toQ(names);
    }
    default:
        return {};
    }
}

QVariant TagTableModel::valueData(int row, int role) const
{
    const ZKTEditTagsEntry &entry = entries_[row];
    switch (role) {
    case Qt::DisplayRole:
        if (isCompilation(entry) && !entry.hasDifferentValues())
            return IsFlagSet(entry.value) ? "Yes" : "No";
        return toQ(shownPart(entry).displayValue());
    case Qt::EditRole:
        // Positions in the list of choices, 0 for "No" and 1 for "Yes"; -1 selects neither when
        // the files differ.
        if (isCompilation(entry))
            return entry.hasDifferentValues() ? -1 : int{IsFlagSet(entry.value)};
        if (isRating(row))
            return toQ(entry.value).toDouble();
        // The editor starts empty when the files have no common value, or when it is too long to
        // edit.
        return entry.hasDifferentValues() || isTooLongToEdit(row) ? QString() : toQ(entry.displayValue());
    case Qt::AccessibleTextRole:
        return isRating(row) ? describeRating(toQ(entry.value).toDouble()) : QVariant();
    case PlaceholderRole:
        return entry.hasDifferentValues();
    case MultiLineRole:
        // The length is tested first, which saves searching a huge text for line breaks.
        return entry.value.Length() > MaxShownLetters || isMultiLine(entry);
    case ChoicesRole:
        return isCompilation(entry) ? QStringList{"No", "Yes"} : QVariant();
    case SuggestionsRole: {
        XStrList genres;
        if (entry.name.Equals(L"genre", true))
            LoadGenreList(genres);
        return toQ(genres);
    }
    default:
        return {};
    }
}

Qt::ItemFlags TagTableModel::flags(const QModelIndex &index) const
{
    const ZKTEditTagsEntry *const entry = entryAt(index.row());
    // A value can be edited in each text row, a name only while it is empty, and nothing in
    // picture rows.
    return QAbstractTableModel::flags(index).setFlag(
        Qt::ItemIsEditable, entry && (index.column() == ValueColumn || entry->name.IsEmpty()));
}

bool TagTableModel::setValue(int row, const QVariant &value)
{
    XStr text = toX(value.toString());
    // Copying a line often adds a line break at its end, which is dropped unless the value already
    // ended with one.
    if (!entries_[row].displayValue().EndsWith(L"\n"))   // that of a copied line
        text.TrimRightChar(L'\n');
    // Zero stars empty the field instead of storing a "0". Other numbers are stored as they come,
    // while a rating that is edited as text is converted below.
    if (isRating(row))
        return entries_[row].setDisplayValue(value.toDouble() == 0 ? XStr() : text);
    return entries_[row].setDisplayValue(isNamedRating(entries_[row]) ? RatingFromStars(text) : text);
}

// Two rows with the same field would overwrite each other in the files.
bool TagTableModel::setName(int row, const XStr &name)
{
    // A row that already has a name skips the search, and nameNewEntry() then refuses to rename
    // it.
    const int existing = entries_[row].name.IsEmpty() && !name.IsEmpty() ? findSameField(name) : -1;
    if (existing < 0)
        return nameNewEntry(entries_[row], name);
    // Passes both places, the refused name and the value of the row that already has the field.
    // The new entry stays unnamed.
    Q_EMIT fieldExists(index(row, NameColumn), index(existing, ValueColumn));
    return false;
}

bool TagTableModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    const int row = index.row();
    if (role != Qt::EditRole || !entryAt(row))
        return false;
    // The old state is needed for undoing, and the calls below change the entry in place. If they
    // change nothing, no step is recorded.
    const ZKTEditTagsEntry before = entries_[row];
    const bool isChanged =
        index.column() == ValueColumn ? setValue(row, value) : setName(row, toX(value.toString().trimmed()));
    if (isChanged)
        emitEntryChanged(row, before);
    return isChanged;
}
