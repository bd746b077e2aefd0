#pragma once

#include "apps/converter/state/check_list_model.h"
#include "apps/converter/state/conversion/setup.h"
#include "conversion/conditional_encoding.h"

// The sources of a conversion with their destinations and estimated sizes. Changes by the user are kept in
// this model until apply() is called.
class RenameListModel : public CheckListModel
{
    Q_OBJECT

public:
    enum Column { Checkbox, Source, Destination, Duration, SourceType, EstimatedSize, ColumnCount };

    explicit RenameListModel(ConversionSetup &setup);

    const XStr &sourceAt(int row) const { return setup_.entries[row].source2.urlPerceived(); }
    bool outputsFiles() const { return outputsFiles_; }
    // False while the naming still needs tags that have not been read, or if the encoder writes no files.
    bool canRenameAll() const;
    void appendToDestinations(const QString &stamp);   // adds numbers to names that would be equal
    QString countText() const;
    QString estimatedTotalText() const;
    void apply();

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override
    {
        return parent.isValid() ? 0 : ColumnCount;
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;
    bool isChecked(int row) const override { return rows_[row].checked; }

protected:
    QVariant cell(int row, int column, int role) const override;
    void toggle(const QList<int> &rows) override;

private:
    struct Row {
        bool checked;
        std::optional<XStr> typedDestination;
        mutable std::optional<XStr> patternDestination = {};   // once the pattern has been applied
    };

    QString text(int row, int column) const;
    XStr destinationAt(int row) const;
    bool isJoined(int row) const;
    int64_t estimateSize(size_t row, const QXMediaFileInfo &info);   // 0: unknown
    void updateEstimates();

    ConversionSetup &setup_;
    const ZKTMultiEncEntry output_;
    const bool outputsFiles_;
    const QXConditionalEncoding conditions_;
    std::vector<Row> rows_;
    std::vector<uint64_t> estimates_;   // for the first rows, whose files have been read; 0: no estimate
    QXEncoderInstance encoder_;
    QXFileInfoCache::Observer observer_;
};
