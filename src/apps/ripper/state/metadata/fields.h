#pragma once

#include "apps/ripper/state/shown_disc.h"

#include <QAbstractTableModel>

// The fields of the selected tracks, or of all tracks if none is selected. The metadata boxes use them by
// name. The table model has a row with name and value for each field.
class MetadataFields : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { NameColumn, ValueColumn };
    static constexpr std::wstring_view newFieldName = L"<Tag Element>";

    MetadataFields(ShownDisc &disc, const ProfileSettings &settings);

    // Returns a placeholder such as "<Various Artists>" if the tracks have different values. For album, album
    // artist and disc, it returns the value of the last track instead.
    XStr shownValue(const XStr &field) const;
    static XStr placeholder(const XStr &field);
    // Fields that apply to the whole album are written to all tracks. Returns whether any track has changed.
    bool metaEdit(const XStr &field, const XStr &text);
    void fillIfEmpty(const XStr &field, const XStr &text);   // on all tracks, if none has a value
    // The same for what was typed into a search. It gives way to that of a later search, and to what a lookup
    // finds.
    void fillFromSearch(const XStr &field, const XStr &text);
    struct Edit {
        XStr field;
        TrackTags before, after;
    };
    // Empty if the last edit replaced a single value in a text box, which can undo that itself.
    const Edit &lastEdit() const { return lastEdit_; }
    void undo(const Edit &edit);
    void undoLastEdit();
    struct PartialValue {
        XStr field;
        QString tracks;       // their numbers
        XStr value, others;   // of these tracks, and of all others, which may have none
    };
    // Returns an artist, composer, genre, year or comment that was typed into its box and reached only some
    // of these tracks, while the others share another one or have none. The user may have meant all tracks,
    // since the rows that were edited last stay selected. Call one of the functions below then.
    std::optional<PartialValue> findPartialValue(const std::vector<size_t> &tracks) const;
    void keepPartialValue(const PartialValue &partial);
    void giveToAllTracks(const PartialValue &partial);
    // Typed years of these tracks that contain none, such as "20001", unless they were confirmed.
    XStrList mistypedYears(const std::vector<size_t> &tracks) const;
    void keepYears(const XStrList &years) { keptYears_.Append(years); }
    // Songs without an artist get that of the album. An album with some guests belongs to the artist of most
    // tracks, instead of "Various Artists".
    void completeArtists();
    void setCompilation(bool isCompilation);
    bool shouldShowClassicalTags() const;

    QString heading() const;
    int addRow();   // adds a row without a field name, and returns its number
    void deleteRow(int row);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : 2; }
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    void setEditable(bool editable) { isEditable_ = editable; }

Q_SIGNALS:
    void refreshed();

private:
    bool isEditable_ = true;
    void refresh();
    XStrList listedNames() const;
    QStringList suggestions(const QModelIndex &index) const;
    QString listNumbers(const std::vector<size_t> &tracks) const;
    XStr valueOfTrack(size_t index, const XStr &field) const;   // in the year's box, maybe without the date
    bool isDifferentOnTracks(const XStr &field) const;
    bool isForWholeDisc(const XStr &field) const;
    bool isEmpty(const XStr &field) const;
    bool isMultiLine(const XStr &field) const;
    bool write(const XStr &field, const XStr &text, bool toAll);
    void editField(const XStr &field, const std::function<void(TrackTags &)> &edit);

    ShownDisc &disc_;
    const ProfileSettings &settings_;
    XStrList names_;
    XStr added_;   // the row that was added last, until its value is stored
    Edit lastEdit_;
    std::map<XStr, std::vector<size_t>> partlyEdited_;   // by field: the tracks that got its last value
    XStrList keptYears_;
    bool showsOnlyYear_ = false;
    bool yearsDifferedAtFirst_ = false;
};
