/*
 * Presents the tags of a disc as a Qt table where the user compares the values to use with those
 * of each provider, and edits or adopts them. The constructor copies the chosen tracks into
 * tracks_ and builds allRows_, of which rows_ holds the visible part. Typed text, adopted cells
 * and buttons go through write(), while adoptProvider() and changeEveryTag() modify tracks_
 * directly; all of them end by signalling a change of the whole table. original_ stays as it was
 * passed in, so that finalMeta() and applyChanges() can derive the result from it and tracks_.
 */
#include "apps/ripper/state/metadata/review_model.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/editing_form.h"
#include "apps/ripper/state/metadata/tag_changes.h"
#include "metadata/lookup.h"
#include "metadata/merge.h"
#include "tags/common_names.h"
#include "ui/models/item_roles.h"
#include "ui/models/text.h"

#include <set>

// Sort fields come after the names they belong to. updateExtraTracks() goes through this array in
// order, and replaceName() drops the sort name, so the reverse order could lose a sort name that
// was just set.
const ReviewModel::Field ReviewModel::albumFields[] = {
    {L"Artist", "Artist", 0, "To All"},
    {L"Artist Sort", "Artist Sort", SortField},
    {L"Album", "Album"},
    {L"Album Sort", "Album Sort", SortField},
    {L"Album Artist", "Album Artist", 0, "To All"},
    {L"Album Artist Sort", "Album Artist Sort", SortField},
    {L"Genre", "Genre"},
    {L"Year", "Year"},
    {L"Disc", "Disc", 0, "1/1"},
    {L"Composer", "Composer", 0, "To All"},
    {L"ComposerSort", "Composer Sort", SortField},
    {L"Compilation", "Compilation"},
};

// Title must stay first, since isTitleRow() compares with the start of this array. A name that
// also occurs in albumFields makes write() spare tracks with a different value.
const ReviewModel::Field ReviewModel::trackFields[] = {
    {L"Title", "Title"},
    {L"Artist", "Artist", TrackArtistField},
    {L"Artist Sort", "Artist Sort", TrackArtistField | SortField},
    {L"Composer", "Composer", TrackArtistField},
    {L"ComposerSort", "Composer Sort", TrackArtistField | SortField},
};

// The order here is the order of the provider columns.
constexpr std::pair<const wchar_t *, TrackTags STIntelMetas::*> Providers[] = {
    {MetaProvider::Corrivex, &STIntelMetas::CorrivexMeta},
    {MetaProvider::Discogs, &STIntelMetas::DiscogsMeta},
    {MetaProvider::GD3, &STIntelMetas::GD3Meta},
    {MetaProvider::MusicBrainz, &STIntelMetas::MusicBrainzMeta},
    {MetaProvider::Freedb, &STIntelMetas::FreedbMeta},
    {MetaProvider::CDText, &STIntelMetas::CDTextMeta},
};

static bool isCompilationField(std::wstring_view name)
{
    return name == L"Compilation";
}

// The sort name belongs to the old value. The tag may hold large pictures, so no copy of it is compared.
static void replaceName(NTag &tag, const XStr &name, const XStr &value)
{
    // Without this return, writing the same artist again would delete a sort name that still fits.
    if (tag.GetValue(name) == value)
        return;
    tag.SetValue(name, value);
    for (int pair = 0; pair < SortTagPairCount(); ++pair)
        if (name.Equals(SortTagPairName(pair), true))
            tag.RemoveByName(SortTagPairSortName(pair));
}

ReviewModel::ReviewModel(DiscMetadata metadata, std::vector<size_t> tracks, XStr writeTagElements)
    : original_(std::move(metadata)), trackIndexes_(std::move(tracks)),
      writeTagElements_(std::move(writeTagElements))
{
    // Picks the chosen tracks out of a full list. Indexes past the end are skipped, so a provider
    // that knows fewer tracks yields a shorter list than tracks_, which valueAt() and
    // adoptProvider() check for.
    const auto reviewedTags = [this](const TrackTags &all) {
        TrackTags tags;
        for (const size_t index : trackIndexes_)
            if (index < all.size())
                tags.push_back(all[index]);
        return tags;
    };
    tracks_ = reviewedTags(original_.Tracks);
    // A provider with no tags for these tracks gets no column. headerData() relies on this when it
    // reads tags[0].
    for (const auto &[provider, list] : Providers)
        if (TrackTags tags = reviewedTags(original_.Candidates.*list); !tags.empty())
            candidates_.push_back({provider, std::move(tags)});
    // Track 0 stands for the album; the tracks themselves count from 1, so row.track - 1 is the
    // index into tracks_.
    for (const Field &field : albumFields)
        allRows_.push_back({&field, 0});
    for (size_t track = 1; track <= tracks_.size(); ++track)
        for (const Field &field : trackFields)
            allRows_.push_back({&field, track});
    if (!tracks_.empty() && tracks_[0].IsCompilation())
        shown_ = TrackArtistField;
    for (const Row &row : allRows_)
        if (isShown(row, shown_))
            rows_.push_back(row);
}

// tracks_[i] belongs to position trackIndexes_[i] of the full list, so every chosen index must
// exist in original_.Tracks.
DiscMetadata ReviewModel::finalMeta() const
{
    DiscMetadata metadata = original_;
    for (size_t i = 0; i < trackIndexes_.size(); ++i)
        metadata.Tracks[trackIndexes_[i]] = tracks_[i];
    updateExtraTracks(metadata.Tracks);
    return metadata;
}

// Passes on the differences between the original and the edited tags, track by track. metadata
// must have at least as many tracks as original_, in the same order.
void ReviewModel::applyChanges(DiscMetadata &metadata) const
{
    const TrackTags reviewed = finalMeta().Tracks;
    for (size_t i = 0; i < reviewed.size(); ++i)
        applyTagChanges(original_.Tracks[i], reviewed[i], metadata.Tracks[i]);
}

// The hidden track and data tracks are not reviewed, but get the values that all others have now.
void ReviewModel::updateExtraTracks(TrackTags &tags) const
{
    for (const Field &field : albumFields) {
        const auto valueOf = [&](const NTag &tag) { return tag.GetValue(field.name); };
        const XStr value = tracks_.empty() ? XStr() : valueOf(tracks_[0]);
        // The empty string is in the set from the start, so extra tracks without a value are
        // filled as well. If all chosen tracks went from "Ann" to "Eve", an extra track with "Ann"
        // or nothing gets "Eve", but one with "Bob" keeps it.
        std::set<XStr> replaced = {{}};
        for (const size_t track : trackIndexes_)
            replaced.insert(valueOf(original_.Tracks[track]));
        // Extra tracks follow only if all chosen tracks now agree on one value.
        if (std::ranges::count(tracks_, value, valueOf) != std::ssize(tracks_) ||
            replaced == std::set<XStr>{{}, value})   // nothing was changed
            continue;
        for (size_t i = 0; i < tags.size(); ++i)
            if (std::ranges::count(trackIndexes_, i) == 0 && replaced.contains(valueOf(tags[i])))
                replaceName(tags[i], field.name, value);
    }
}

void ReviewModel::setShown(Kind kind, bool show)
{
    const int before = std::exchange(shown_, show ? shown_ | kind : shown_ & ~kind);
    // Rows before this position are already in the new state, the others still in the old one, so
    // each signal names a position that is valid at that moment. To get from A C to A B C, it is 1
    // when B is inserted and 2 when C is reached.
    int at = 0;
    for (const Row &row : allRows_) {
        if (isShown(row, before) && !isShown(row, shown_)) {
            beginRemoveRows({}, at, at);
            rows_.erase(rows_.begin() + at);
            endRemoveRows();
        } else if (!isShown(row, before) && isShown(row, shown_)) {
            beginInsertRows({}, at, at);
            rows_.insert(rows_.begin() + at, row);
            endInsertRows();
        }
        at += isShown(row, shown_);
    }
}

// Returns whether this is the first row of a track.
bool ReviewModel::isTitleRow(const Row &row)
{
    return row.field == trackFields;
}

// Accepts MainColumn and provider columns only, because any other column would give a wrong index
// into candidates_.
XStr ReviewModel::valueAt(const Row &row, int column) const
{
    const std::vector<NTag> &tags =
        column == MainColumn ? tracks_ : candidates_[static_cast<size_t>(column - FirstProviderColumn)].tags;
    const size_t index = row.track ? row.track - 1 : 0;
    const XStr value = index < tags.size() ? tags[index].GetValue(row.field->name) : XStr();
    if (isCompilationField(row.field->name))
        return IsFlagSet(value) ? L"Yes" : L"No";
    return toEditingForm(row.field->name, value);
}

// The row of the album shows the first track's value. Tracks with another artist or composer keep theirs,
// unless the user wants the value for all.
void ReviewModel::write(const Row &row, const XStr &text, bool toAll)
{
    const XStr value = isCompilationField(row.field->name) ? XStr(text == L"Yes" ? L"1" : L"0")
                                                           : fromEditingForm(row.field->name, text);
    // Fields that tracks have no rows for, such as Album or Genre, are written to all tracks.
    toAll = toAll || std::ranges::none_of(trackFields, [&](const Field &field) {
                return field.name == std::wstring_view(row.field->name);
            });
    // Copied before the loop, which may overwrite the first track's value while later tracks still
    // have to be compared with the old one.
    const XStr shown = tracks_.empty() ? XStr() : tracks_[0].GetValue(row.field->name);
    for (size_t track = 1; track <= tracks_.size(); ++track) {
        NTag &tag = tracks_[track - 1];
        const XStr old = tag.GetValue(row.field->name);
        // With the artists Ann, Ann, Bob and none, writing Eve to the album row gives Eve, Eve,
        // Bob, Eve; with toAll, Bob becomes Eve too. A track row changes its own track only.
        if (row.track == 0 ? toAll || old == shown || old.IsEmpty() : row.track == track)
            replaceName(tag, row.field->name, value);
    }
    emitAllChanged();
}

void ReviewModel::emitAllChanged()
{
    // One edit can alter album rows, track rows and the tones of provider cells, so the whole
    // table is reported.
    Q_EMIT dataChanged(index(0, MainColumn), index(rowCount() - 1, columnCount() - 1));
}

void ReviewModel::adoptValue(const QModelIndex &providerCell)
{
    if (providerCell.column() < FirstProviderColumn)
        return;
    const Row &row = rowAt(providerCell.row());
    // An empty cell offers nothing: the user clicks it to select the row.
    if (const XStr value = valueAt(row, providerCell.column()); !value.IsEmpty())
        write(row, value);
}

void ReviewModel::adoptProvider(int column)
{
    if (column < FirstProviderColumn)
        return;
    const std::vector<NTag> &tags = candidates_[static_cast<size_t>(column - FirstProviderColumn)].tags;
    // The loop below needs a provider tag for each track, so a shorter list is not adopted even in
    // part.
    if (tags.size() < tracks_.size())
        return;
    const TrackTags before = tracks_;
    for (size_t i = 0; i < tracks_.size(); ++i) {
        // What the provider does not have stays: many know no artists for the tracks of a compilation.
        for (const STInternalTag &element : tags[i].Tags)
            if (!IsKeptByLookups(element.Name))
                replaceName(tracks_[i], element.Name, element.Value);
        // An element that holds data but no text is not empty and stays.
        std::erase_if(tracks_[i].Tags, [](const STInternalTag &element) {
            return IsKeptByLookups(element.Name) && element.Value.IsEmpty() && element.Data.empty();
        });
        tracks_[i].MergeFrom(tags[i], false, true);
    }
    // Runs after the loop, as it compares the complete old and new track lists.
    updateCompilation(before, tracks_);
    emitAllChanged();
}

void ReviewModel::pressButton(int rowNumber)
{
    const Row &row = rowAt(rowNumber);
    // Disc gets a fixed value. The other buttons spread the first track's value: Ann, Bob becomes
    // Ann, Ann.
    if (row.field->button)
        write(row, row.field->name == std::wstring_view(L"Disc") ? L"1/1" : valueAt(row, MainColumn), true);
}

// Finds the next row with the same field, for example from the title of track 2 to that of track
// 3. Returns rowCount() if there is none, as for the last track and for album rows, whose fields
// occur once.
int ReviewModel::rowOfNextTrack(int row) const
{
    int next = row + 1;
    while (next < rowCount() && rowAt(next).field != rowAt(row).field)
        ++next;
    return next;
}

void ReviewModel::changeEveryTag(const std::function<void(NTag &)> &change)
{
    const TrackTags before = tracks_;
    for (NTag &tag : tracks_)
        change(tag);
    followTypedTexts(before, tracks_);
    emitAllChanged();
}

int ReviewModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

int ReviewModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : FirstProviderColumn + static_cast<int>(candidates_.size());
}

QVariant ReviewModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const Row &row = rowAt(index.row());
    const int column = index.column();
    // Handled first, since valueAt() can't take this column.
    if (column == ButtonColumn)
        return role == ButtonRole ? QString(row.field->button) : QVariant();
    const bool isCheck = column == MainColumn && isCompilationField(row.field->name);
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole:
        if (column != LabelColumn)
            return toQ(valueAt(row, column));
        return isTitleRow(row) ? QString("%1 %2").arg(row.track).arg(row.field->label)
                               : QString(row.field->label);
    case Qt::CheckStateRole:
        return isCheck ? QVariant(valueAt(row, column) == L"Yes" ? Qt::Checked : Qt::Unchecked) : QVariant();
    case ToneRole:
        if (column >= FirstProviderColumn && valueAt(row, column) != valueAt(row, MainColumn))
            return static_cast<int>(Tone::Bad);
        return static_cast<int>(column == MainColumn ? Tone::Normal : Tone::Secondary);
    case DetailRole:
        return column == MainColumn && !valueAt(row, column).IsEmpty()
                   ? unwrittenNote(row.field->name, writeTagElements_)
                   : QString();
    case SuggestionsRole:
        return row.field->name == std::wstring_view(L"Genre") ? QVariant(standardGenres()) : QVariant();
    default:
        return {};
    }
}

bool ReviewModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    const Row &row = rowAt(index.row());
    XStr text = tidyInput(row.field->name, value.toString());
    // A check state is turned into the words that valueAt() returns and write() expects, so the
    // comparison below works for it too.
    if (role == Qt::CheckStateRole)
        text = value.toInt() == Qt::Checked ? L"Yes" : L"No";
    // Rows of the album show the value of the first track, but write to others, too. They must not do so when
    // the user has only opened and closed the editor.
    if (index.column() != MainColumn || text == valueAt(row, MainColumn))
        return false;
    const TrackTags before = tracks_;
    write(row, text);
    markTypedTexts(before, tracks_);
    return true;
}

Qt::ItemFlags ReviewModel::flags(const QModelIndex &index) const
{
    const Qt::ItemFlags flags = QAbstractTableModel::flags(index);
    if (index.column() != MainColumn)
        return flags;
    // The compilation flag is ticked instead of typed, so it gets no text editor.
    return flags | (isCompilationField(rowAt(index.row()).field->name) ? Qt::ItemIsUserCheckable
                                                                       : Qt::ItemIsEditable);
}

QVariant ReviewModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section == LabelColumn || section == ButtonColumn)
        return {};
    if (section == MainColumn)
        return role == Qt::DisplayRole ? QVariant("Metadata to Use") : QVariant();
    const ProviderCandidate &candidate = candidates_[static_cast<size_t>(section - FirstProviderColumn)];
    const bool isClassical = candidate.tags[0].GetValue(L"genre").Equals(L"classical", true);
    // Only the heading differs here, decided by the genre of the first track; the candidate's
    // provider remains GD3.
    const QString title = candidate.provider == L"GD3" && isClassical ? "Marrowind" : toQ(candidate.provider);
    if (role == Qt::ToolTipRole)
        return QString("Click to take every value from %1").arg(title);
    return role == Qt::DisplayRole ? QVariant(title) : QVariant();
}
