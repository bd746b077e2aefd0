#pragma once

#include "apps/ripper/state/shown_disc.h"

#include <QAbstractTableModel>

// The tracks of the shown disc, with all columns of TrackColumn. After them come an empty separator row and a
// row of totals, which stay last in every sort order.
class TrackListModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Role { RipStatusRole = Qt::UserRole };   // returns a RipStatus

    explicit TrackListModel(ShownDisc &disc);

    bool isTrackRow(int row) const { return row >= 0 && row < separatorRow(); }
    int separatorRow() const { return static_cast<int>(order_.size()); }
    int summaryRow() const { return separatorRow() + 1; }
    size_t trackAt(int row) const { return order_[static_cast<size_t>(row)]; }
    void setEditable(bool editable);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;

private:
    QVariant trackData(const TrackInfo &track, TrackColumn column, int role) const;
    QVariant summaryData(TrackColumn column, int role) const;
    int rowOf(size_t track) const;
    void sortTracks();
    void emitChanged(int firstRow, int lastRow, TrackColumn first, TrackColumn last);
    void emitAllChanged();

    ShownDisc &disc_;
    std::vector<size_t> order_;
    TrackColumn sortColumn_ = TrackColumn::Check;
    Qt::SortOrder sortOrder_ = Qt::AscendingOrder;
    bool editable_ = true;
};
