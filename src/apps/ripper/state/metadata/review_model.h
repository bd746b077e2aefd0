#pragma once

#include "metadata/disc_metadata.h"

#include <QAbstractTableModel>

#include <functional>

// The metadata of a disc as a table, with a row for each field of the album and the tracks. The columns are
// the name of the field, the value to use, and the value from each provider. The model changes copies of the
// tags.
class ReviewModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { LabelColumn, MainColumn, ButtonColumn, FirstProviderColumn };
    enum Role { ButtonRole = Qt::UserRole };   // the text of the row's button, if it has one

    // Only the tracks with these indexes are shown. The last argument is the profile's value of that name.
    ReviewModel(DiscMetadata metadata, std::vector<size_t> tracks, XStr writeTagElements = {});

    DiscMetadata finalMeta() const;
    // Makes the same changes to the present metadata of the disc, whose cover may have arrived meanwhile.
    void applyChanges(DiscMetadata &metadata) const;

    bool showSortValues() const { return shown_ & SortField; }
    bool showTrackArtists() const { return shown_ & TrackArtistField; }
    void setShowSortValues(bool show) { setShown(SortField, show); }
    void setShowTrackArtists(bool show) { setShown(TrackArtistField, show); }

    void adoptValue(const QModelIndex &providerCell);
    void adoptProvider(int column);   // ignored if the provider does not have all tracks
    void pressButton(int row);
    int rowOfNextTrack(int row) const;   // with the same field; rowCount() if there is none
    void changeEveryTag(const std::function<void(NTag &)> &change);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    enum Kind { TrackArtistField = 1, SortField = 2 };
    struct Field {
        const wchar_t *name;
        const char *label;
        int kinds = 0;
        const char *button = nullptr;
    };
    struct ProviderCandidate {
        XStr provider;
        TrackTags tags;
    };
    struct Row {
        const Field *field;
        size_t track;   // starts with 1; 0 means the album
    };
    static const Field albumFields[];
    static const Field trackFields[];

    void setShown(Kind kind, bool show);
    bool isShown(const Row &row, int kinds) const { return (row.field->kinds & ~kinds) == 0; }
    const Row &rowAt(int row) const { return rows_[static_cast<size_t>(row)]; }
    static bool isTitleRow(const Row &row);
    XStr valueAt(const Row &row, int column) const;
    void write(const Row &row, const XStr &text, bool toAll = false);
    void updateExtraTracks(TrackTags &tags) const;
    void emitAllChanged();

    DiscMetadata original_;
    std::vector<size_t> trackIndexes_;
    XStr writeTagElements_;
    TrackTags tracks_;
    std::vector<ProviderCandidate> candidates_;
    std::vector<Row> allRows_;
    std::vector<Row> rows_;
    int shown_ = 0;
};
