/*
 * Shows the files of a conversion with their destinations and estimated sizes, and lets the user
 * uncheck or rename them. Check marks and typed names live in the model's own rows until apply()
 * writes them back to the setup. Estimates are added strictly from the first row on, as the info
 * cache delivers, so the length of that vector also tells which rows are known. A typed
 * destination takes precedence over the one from the naming pattern, which is worked out when
 * first needed.
 */
#include "apps/converter/state/conversion/rename_list_model.h"

#include "core/files/paths.h"
#include "ui/models/formatters.h"
#include "ui/models/item_roles.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/models/units.h"

#include <QDeadlineTimer>

namespace
{

constexpr const char *Titles[] = {"", "Source", "Destination", "Duration", "Source Type", "Estimated Size"};
constexpr const char *NotAvailable = "N/A";

// Header and cells both use this, so a title lines up with its column.
QVariant alignmentOf(int column)
{
    const bool isNumber = column == RenameListModel::Duration || column == RenameListModel::EstimatedSize;
    return (Qt::AlignVCenter | (isNumber ? Qt::AlignRight : Qt::AlignLeft)).toInt();
}

}   // namespace

// The observer does not calculate in its callback but posts the work through MainThreadPoster. The
// call at the end of the constructor covers the files whose information the cache already has.
// Without an encoder description, the model treats the encoder as one that writes no files.
RenameListModel::RenameListModel(ConversionSetup &setup)
    : setup_(setup), output_(setup.output()),
      outputsFiles_(output_.encoderDesc() && output_.encoderDesc()->outputsFiles), conditions_(output_),
      encoder_(output_.encoder), observer_(setup.infoCache(), [this, post = MainThreadPoster(this)](size_t) {
          post([this] { updateEstimates(); });
      })
{
    for (const ZKTPreConvertEntry &entry : setup.entries)
        rows_.push_back({entry.checked, entry.destinationUser});
    updateEstimates();
}

// The information is that of the first file.
bool RenameListModel::isJoined(int row) const
{
    return !setup_.entries[static_cast<size_t>(row)].source2.concatURLs().IsEmpty();
}

int64_t RenameListModel::estimateSize(size_t row, const QXMediaFileInfo &info)
{
    // 0 stands for "unknown": text() shows it as not available, and the total lists it as a file
    // left out. For joined files, the information of the first one would give a size that is too
    // small.
    if (!outputsFiles_ || isJoined(static_cast<int>(row)))
        return 0;
    if (conditions_.copies(setup_.entries[row].source2, info))
        return info.fileSize();
    return output_.estimateSize(encoder_, info);
}

// Works for at most 20 ms at a time, so that the window stays responsive.
void RenameListModel::updateEstimates()
{
    const XRegistrySnapshot settings;
    const QDeadlineTimer slice(20);
    const int first = static_cast<int>(estimates_.size());
    // The next row is the number of estimates so far. The loop stops at the first row without
    // information, even if later rows have theirs, so the estimates have no gaps.
    while (const QXMediaFileInfo *const info = setup_.infoCache().infoForIndex(estimates_.size())) {
        estimates_.push_back(static_cast<uint64_t>(estimateSize(estimates_.size(), *info)));
        // Checked after a row is added, so each slice with information available makes progress.
        // The queued call lets waiting events run first.
        if (slice.hasExpired()) {
            QMetaObject::invokeMethod(this, &RenameListModel::updateEstimates, Qt::QueuedConnection);
            break;
        }
    }
    if (const int end = static_cast<int>(estimates_.size()); end > first)
        Q_EMIT dataChanged(index(first, Destination), index(end - 1, EstimatedSize));
}

XStr RenameListModel::destinationAt(int row) const
{
    const Row &own = rows_[row];
    if (!outputsFiles_)
        return L"< " + output_.encoder + L" >";
    // The pattern's name is kept in the row after the first request. If the pattern yields none,
    // nothing is kept and the next call tries again.
    if (!own.typedDestination && !own.patternDestination) {
        const ZKTFileNaming &naming = output_.fileNaming;
        own.patternDestination = naming.subPathForSource(sourceAt(row), setup_.infoCache().infoForIndex(row));
        if (own.patternDestination)
            own.patternDestination = naming.shownSubPath(*own.patternDestination);
    }
    return own.typedDestination ? *own.typedDestination : own.patternDestination.value_or(XStr());
}

bool RenameListModel::canRenameAll() const
{
    // Renaming all fixes every name as typed, so names that depend on tags must wait until every
    // row has its information.
    return outputsFiles_ && (estimates_.size() == rows_.size() || !output_.fileNaming.needsMetaFromFiles());
}

void RenameListModel::appendToDestinations(const QString &stamp)
{
    const XRegistrySnapshot settings;
    std::set<XStr> produced;
    std::map<XStr, int> counters;
    for (int row = 0; row < rowCount(); ++row) {
        // A slash in the stamp would act as a path separator, so it becomes a hyphen.
        const XStr base = destinationAt(row) + L" - " + toX(QString(stamp).replace('/', '-'));
        XStr name = base;
        // Keeps the names distinct: three rows with the base "A - x" become "A - x", "A - x (1)"
        // and "A - x (2)". The loop goes on if a numbered name is itself taken by an earlier row.
        while (!produced.insert(name).second)
            name = XStr::Printf(L"%s (%i)", base, ++counters[base]);
        // Stored as typed, so it overrides the pattern, and a second call appends to this result.
        rows_[row].typedDestination = name;
    }
    if (rowCount() > 0)
        Q_EMIT dataChanged(index(0, Destination), index(rowCount() - 1, Destination));
}

QString RenameListModel::countText() const
{
    const auto count = std::ranges::count_if(rows_, &Row::checked);
    return QString(conditions_.maySkip() ? "Converting up to %1 %2 to " : "Converting %1 %2 to ")
               .arg(count)
               .arg(count == 1 ? "File" : "Files") +
           toQ(output_.encoder);
}

QString RenameListModel::estimatedTotalText() const
{
    uint64_t total = 0;
    int64_t unknown = 0;
    // Goes through the estimates, not the rows: those still without one count neither in the total
    // nor as unknown, so the text changes as estimates arrive.
    for (size_t row = 0; row < estimates_.size(); ++row) {
        total += rows_[row].checked ? estimates_[row] : 0;
        unknown += rows_[row].checked && estimates_[row] == 0;
    }
    if (total == 0)
        return {};
    return (conditions_.maySkip() ? "Estimated Total: up to " : "Estimated Total: ") +
           QXStringTools::formatFileSize(total) +
           (unknown ? " without " + formatCount(unknown, "file") : QString());
}

// Relies on rows and entries having the same order. A row without a typed name passes on an empty
// optional, not the name from the pattern.
void RenameListModel::apply()
{
    for (size_t row = 0; row < rows_.size(); ++row) {
        setup_.entries[row].checked = rows_[row].checked;
        setup_.entries[row].destinationUser = rows_[row].typedDestination;
    }
}

// Sends no signal; setCheckStates and setData of the base class do that after the call.
void RenameListModel::toggle(const QList<int> &rows)
{
    for (const int row : rows)
        rows_[row].checked = !rows_[row].checked;
}

int RenameListModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

QVariant RenameListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section < 0 || section >= ColumnCount)
        return {};
    if (role == Qt::TextAlignmentRole)
        return alignmentOf(section);
    return role == Qt::DisplayRole ? QString(Titles[section]) : QVariant();
}

Qt::ItemFlags RenameListModel::flags(const QModelIndex &index) const
{
    return CheckListModel::flags(index).setFlag(Qt::ItemIsEditable,
                                                index.column() == Destination && outputsFiles_);
}

// If the user clears a destination, the name from the naming pattern applies again.
bool RenameListModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    // Check marks take this path to the base class, as do edits of cells that are not editable.
    if (role != Qt::EditRole || !flags(index).testFlag(Qt::ItemIsEditable))
        return CheckListModel::setData(index, value, role);
    const QString typed = value.toString();
    // Spaces alone count as cleared, but other input is stored with its outer spaces.
    rows_[index.row()].typedDestination =
        typed.trimmed().isEmpty() ? std::nullopt : std::optional(toX(typed));
    Q_EMIT dataChanged(index, index);
    return true;
}

QString RenameListModel::text(int row, int column) const
{
    // Follows the estimates rather than the cache, so a row's details appear together, when
    // updateEstimates reports it.
    const bool isKnown = row < std::ssize(estimates_);
    const QXMediaFileInfo *const info = isKnown ? setup_.infoCache().infoForIndex(row) : nullptr;
    switch (column) {
    case Source: {
        const XStr action = setup_.entries[row].source2.specialActionDesc();
        return toQ(GetFileName(sourceAt(row)) + (action.IsEmpty() ? XStr() : L" [" + action + L"]"));
    }
    case Destination:
        return toQ(destinationAt(row));
    case Duration:
        return info && info->lengthMS() > 0 && !isJoined(row)
                   ? QXStringTools::formatDuration(info->lengthMS())
                   : NotAvailable;
    case SourceType:
        return info && !info->formatName.IsEmpty() ? toQ(info->formatName) : NotAvailable;
    case EstimatedSize:
        return isKnown && estimates_[row] ? QXStringTools::formatFileSize(estimates_[row]) : NotAvailable;
    }
    return {};
}

QVariant RenameListModel::cell(int row, int column, int role) const
{
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole:
        return text(row, column);
    case Qt::AccessibleTextRole:
        // The check box column has no text of its own, so a screen reader gets the source name
        // there.
        return text(row, column == Checkbox ? Source : column);
    case Qt::ToolTipRole:
        // The tag makes the tooltip rich text, so characters such as & and < in a file name must
        // be escaped.
        return column == Source
                   ? QVariant("<qt>" + toQ(setup_.entries[row].source2.perceivedFilename()).toHtmlEscaped())
                   : QVariant();
    case Qt::TextAlignmentRole:
        return alignmentOf(column);
    case ToneRole:
        return static_cast<int>(column > Destination ? Tone::Secondary : Tone::Normal);
    }
    return {};
}
