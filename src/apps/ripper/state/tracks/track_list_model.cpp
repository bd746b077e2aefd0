/*
 * Presents the tracks of the shown disc as a Qt table that can be sorted and edited. The vector
 * order_ maps rows to track indexes, so a cell is found by going from its row through trackAt() to
 * the disc's track list; two extra rows follow the last track. Edits are passed to the disc and
 * not stored in the model, and signals from the disc make views read the cells again. A new track
 * list arrives between two signals that enclose a model reset.
 */
#include "apps/ripper/state/tracks/track_list_model.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/editing_form.h"
#include "apps/ripper/state/metadata/tag_changes.h"
#include "apps/ripper/state/tracks/rip_status.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"

#include <algorithm>

namespace
{

using enum TrackColumn;

bool hasTrait(TrackColumn column, CDRipperColumn::Trait trait)
{
    return CDRipperColumns::describe(column).traits & trait;
}

QVariant alignmentOf(TrackColumn column)
{
    const Qt::Alignment horizontal = hasTrait(column, CDRipperColumn::RightAligned) || column == Check
                                         ? Qt::AlignRight
                                     : hasTrait(column, CDRipperColumn::Centred) ? Qt::AlignHCenter
                                                                                 : Qt::AlignLeft;
    return static_cast<int>(horizontal | Qt::AlignVCenter);
}

// Roles other than these three get nothing, so a status cell has no display text.
QVariant statusData(const RipStatus &status, int role)
{
    if (role == Qt::AccessibleTextRole || role == Qt::ToolTipRole)
        return status.description;
    return role == TrackListModel::RipStatusRole ? QVariant::fromValue(status) : QVariant();
}

QString sizeText(int64_t bytes)
{
    return ZKTFileSizeFormatter{true}.format(static_cast<uint64_t>(bytes));
}

}   // namespace

TrackListModel::TrackListModel(ShownDisc &disc) : disc_(disc)
{
    // Clearing the order makes rowCount() return 0 during the reset, so no row leads to a track
    // index of the old list.
    connect(&disc, &ShownDisc::trackListAboutToChange, this, [this] {
        beginResetModel();
        order_.clear();
    });
    connect(&disc, &ShownDisc::trackListChanged, this, [this] {
        // The titles of a new disc are typed in the order of its cover.
        sortColumn_ = TrackColumn::Check;
        sortOrder_ = Qt::AscendingOrder;
        // The order has to be complete before the reset ends, because views then ask for the rows
        // again.
        sortTracks();
        endResetModel();
    });
    // None of these signals sorts again here, so a row keeps its place even if a value in the sort
    // column changes.
    for (const auto signal : {&ShownDisc::metaChanged, &ShownDisc::checksChanged, &ShownDisc::outputsChanged})
        connect(&disc, signal, this, &TrackListModel::emitAllChanged);
    connect(&disc, &ShownDisc::ripStateChanged, this, [this](size_t track) {
        // Each cell is reported separately, because views repaint everything if a range changes.
        for (const int row : {rowOf(track), summaryRow()})
            for (const TrackColumn column : {RipState, CRC})
                emitChanged(row, row, column, column);
    });
    sortTracks();
}

void TrackListModel::emitChanged(int firstRow, int lastRow, TrackColumn first, TrackColumn last)
{
    // Without tracks the table has no rows, so there is no cell to report.
    if (!order_.empty())
        Q_EMIT dataChanged(index(firstRow, static_cast<int>(first)), index(lastRow, static_cast<int>(last)));
}

void TrackListModel::emitAllChanged()
{
    // This covers the whole table only while Check is the first and Indexes the last column of
    // TrackColumn.
    emitChanged(0, summaryRow(), Check, Indexes);
}

void TrackListModel::setEditable(bool editable)
{
    // flags() depends on this value, so views have to read the cells again, but just when it
    // really changes.
    if (std::exchange(editable_, editable) != editable)
        emitAllChanged();
}

int TrackListModel::rowOf(size_t track) const
{
    // An index that isn't in the order yields the separator row.
    return static_cast<int>(std::ranges::find(order_, track) - order_.begin());
}

int TrackListModel::rowCount(const QModelIndex &parent) const
{
    // With 12 tracks the separator is row 12, the totals are row 13 and the count is 14. Without
    // tracks the two extra rows vanish as well.
    return parent.isValid() || order_.empty() ? 0 : summaryRow() + 1;
}

int TrackListModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(CDRipperColumns::all().size());
}

QVariant TrackListModel::data(const QModelIndex &index, int role) const
{
    const auto column = static_cast<TrackColumn>(index.column());
    if (role == Qt::TextAlignmentRole)
        return alignmentOf(column);
    if (isTrackRow(index.row()))
        return trackData(disc_.tracks()[trackAt(index.row())], column, role);
    return index.row() == summaryRow() ? summaryData(column, role) : QVariant();
}

QVariant TrackListModel::trackData(const TrackInfo &track, TrackColumn column, int role) const
{
    if (column == RipState)
        return statusData(describeTrackStatus(track), role);
    if (column == Rating)
        return !track.isAudio                   ? QVariant()
               : role == Qt::EditRole           ? QVariant(static_cast<double>(track.rating()))
               : role == Qt::AccessibleTextRole ? describeRating(track.rating())
                                                : QVariant();
    const bool isExistingFile = column == FileName && track.fileNameExists;
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole:
        // The offset affects just the shown number; sorting uses the number without it.
        if (column == Check)
            return QString::number(track.number + disc_.trackNumberOffset());
        return column == EstimatedSize ? sizeText(track.estimatedSize) : toQ(track.text(column));
    case Qt::CheckStateRole:
        // A data track can't be ripped, so it has no box.
        return column == Check && track.isAudio ? QVariant(track.checked ? Qt::Checked : Qt::Unchecked)
                                                : QVariant();
    case Qt::ToolTipRole:
        return isExistingFile ? QVariant("A file of this name exists already.") : QVariant();
    case ToneRole:
        if (isExistingFile)
            return static_cast<int>(Tone::Link);
        return static_cast<int>(column == Title || column == Artist ? Tone::Normal : Tone::Secondary);
    case MonospacedRole:
        return column == CRC;
    case SuggestionsRole:
        return column == Genre ? QVariant(standardGenres()) : QVariant();
    default:
        return {};
    }
}

QVariant TrackListModel::summaryData(TrackColumn column, int role) const
{
    const std::vector<size_t> checked = disc_.checkedTracks();
    int64_t sum = 0;
    // Text columns have no number and add 0.
    for (const size_t index : checked)
        sum += disc_.tracks()[index].numericValue(column).value_or(0);
    if (role == BoldRole)
        return true;
    if (column == RipState)
        return statusData(describeDiscStatus(disc_.tracks(), disc_.corrivexStatus()), role);
    // A divisor of at least 1 avoids 0 / 0 when nothing is checked. Ratings of 3, 4 and 5 give 12
    // / 3 = 4.
    const double average =
        static_cast<double>(sum) / static_cast<double>(std::max(checked.size(), size_t{1}));
    if (column == Rating && role == Qt::EditRole)
        return average;
    if (column == Rating && role == Qt::AccessibleTextRole)
        return "Rate All: " + describeRating(average);
    if (column == Rating && role == Qt::DisplayRole && sum == 0)
        return "Rate All";
    if (column == Check && role == Qt::AccessibleTextRole)
        return QString("Ripping %1").arg(checked.size());
    // Frames are summed before the division, so that parts of seconds add up: at 75 frames per
    // second, tracks of 100 and 125 frames give 3 seconds, not 1 + 1.
    if (column == Length && role == Qt::DisplayRole)
        return CDTimeFormatter::format(static_cast<uint64_t>(sum / CDFramesPerSecond));
    if ((column == EstimatedSize || column == RawSize) && role == Qt::DisplayRole)
        return sizeText(sum);
    return {};
}

bool TrackListModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    const auto column = static_cast<TrackColumn>(index.column());
    // Asking flags() applies its rules for data tracks, the extra rows and a locked table to edits
    // made by code as well.
    if (!(flags(index) & (role == Qt::CheckStateRole ? Qt::ItemIsUserCheckable : Qt::ItemIsEditable)))
        return false;
    // In the row of totals, an edit applies to the checked tracks. The rating is the one column
    // that flags() makes editable there.
    const std::vector<size_t> tracks =
        isTrackRow(index.row()) ? std::vector{trackAt(index.row())} : disc_.checkedTracks();
    // flags() has let through just the row of an audio track, so the list holds exactly one index.
    // The other tracks keep their checks.
    if (column == Check) {
        disc_.setChecks([&](size_t at, const TrackInfo &track) {
            return at == tracks[0] ? value.toInt() == Qt::Checked : track.checked;
        });
        return true;
    }
    const wchar_t *const field = CDRipperColumns::describe(column).tag;
    const XStr text = column == Rating ? XStr::FromInt64(value.toInt())
                                       : fromEditingForm(field, tidyInput(field, value.toString()));
    // The copy has to be taken before the new values are set, since the two calls at the end need
    // the tags from before and after the edit.
    disc_.editTags([&](TrackTags &tags) {
        const TrackTags before = tags;
        for (const size_t track : tracks)
            tags[track].SetValue(field, text);
        markTypedTexts(before, tags);
        updateCompilation(before, tags);
    });
    return true;
}

Qt::ItemFlags TrackListModel::flags(const QModelIndex &index) const
{
    const auto column = static_cast<TrackColumn>(index.column());
    const bool isTrack = isTrackRow(index.row());
    if (!isTrack && index.row() != summaryRow())
        return Qt::NoItemFlags;
    // isTrack is tested first, because order_ has no entry for the row of totals.
    const bool isAudio = isTrack && disc_.tracks()[trackAt(index.row())].isAudio;
    Qt::ItemFlags flags = Qt::ItemIsEnabled;
    flags.setFlag(Qt::ItemIsSelectable, isTrack);
    flags.setFlag(Qt::ItemIsUserCheckable, editable_ && isAudio && column == Check);
    // If a disc begins with a data track, the first title on the cover is that of the second track.
    flags.setFlag(Qt::ItemIsEditable, editable_ && hasTrait(column, CDRipperColumn::Editable) &&
                                          (isAudio || (column == Rating && !isTrack)));
    return flags;
}

QVariant TrackListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    const auto column = static_cast<TrackColumn>(section);
    if (orientation != Qt::Horizontal)
        return {};
    if (role == Qt::TextAlignmentRole)
        return alignmentOf(column);
    if (role == Qt::AccessibleTextRole && column == Check)
        return "Track";
    return role == Qt::DisplayRole ? toQ(CDRipperColumns::describe(column).title) : QVariant();
}

void TrackListModel::sortTracks()
{
    order_ = disc_.allTracks();
    // A stable sort leaves tracks with equal keys in the order of allTracks(). Swapping the
    // operands for a descending sort keeps that order too, which reversing the finished list would
    // not.
    std::ranges::stable_sort(order_, [this](size_t left, size_t right) {
        if (sortOrder_ == Qt::DescendingOrder)
            std::swap(left, right);
        const TrackInfo &a = disc_.tracks()[left], &b = disc_.tracks()[right];
        // Whether there is a number depends on the column alone, so testing one of the two tracks
        // is enough.
        if (a.numericValue(sortColumn_))
            return a.numericValue(sortColumn_) < b.numericValue(sortColumn_);
        return compareNaturally(toQ(a.text(sortColumn_)), toQ(b.text(sortColumn_))) < 0;
    });
}

void TrackListModel::sort(int column, Qt::SortOrder order)
{
    // A negative column, which Qt uses for "no sorting", leaves the present order as it is.
    if (column < 0 || hasTrait(static_cast<TrackColumn>(column), CDRipperColumn::Unsorted))
        return;
    // Views and proxies may save their state on this signal, so it has to come before the order
    // changes.
    Q_EMIT layoutAboutToBeChanged({}, VerticalSortHint);
    // The old order is needed below to tell which track a persistent index stood for.
    const std::vector<size_t> before = order_;
    sortColumn_ = static_cast<TrackColumn>(column);
    sortOrder_ = order;
    sortTracks();
    const QModelIndexList from = persistentIndexList();
    QModelIndexList to = from;
    // Persistent indexes, such as those of a selection, follow their track: if the order changes
    // from 0, 1, 2 to 2, 0, 1, an index in row 0 moves to row 1. Those in the extra rows stay
    // where they are.
    for (QModelIndex &moved : to)
        if (isTrackRow(moved.row()))
            moved = index(rowOf(before[static_cast<size_t>(moved.row())]), moved.column());
    changePersistentIndexList(from, to);
    Q_EMIT layoutChanged({}, VerticalSortHint);
}
