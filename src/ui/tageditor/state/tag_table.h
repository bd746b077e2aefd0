#pragma once

#include "ui/tageditor/state/entries.h"

#include <QAbstractTableModel>

#include <memory>
#include <optional>

// The main table of the tag editor, with a row for each text field of the shown files, then a row for each
// picture. The rows hold the edits until mergeState writes them into the states of the files.
class TagTableModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { NameColumn, ValueColumn };

    explicit TagTableModel(bool albumArtOnly) : albumArtOnly_(albumArtOnly) {}

    struct Edits;
    std::shared_ptr<const Edits> edits() const;   // in the rows, since importState
    // Shows the files; edits in the table are lost. Those of an earlier time can be continued if the files
    // have the tags again that they had before these edits.
    void importState(EditStates files, const std::shared_ptr<const Edits> &continued = {});
    void mergeState(EditStates files) const;   // adds the edits to the states, but writes no file
    XStrList editedFields() const;             // that mergeState replaces
    bool arePicturesEdited() const { return pictures_ != importedPictures_; }
    std::vector<XStr> listedTitles(EditStates files) const;   // one for each, if a list of them was pasted

    const ZKTEditTagsEntry *entryAt(int row) const;   // null for any other row
    int findEntry(const XStr &name) const;            // its row, or -1
    int findUnnamedValue() const;                     // the row of a value that can't be written, or -1
    XStr findValue(const XStr &name) const;
    bool isRating(int row) const;          // shown as stars; its EditRole is a number
    bool isTooLongToEdit(int row) const;   // its EditRole is empty, so a typed text replaces it
    int addNewEntry();
    void removeNewEntry(int row);   // one that got neither a name nor a value

    const ArtworkList &pictures() const { return pictures_; }
    const QXArtworkElem *pictureAt(int row) const;   // null for any other row
    int rowArtworkBase() const { return static_cast<int>(entries_.size()); }
    // If the files keep their own pictures, adding one of these types replaces some of them.
    XStrList replaceableTypes() const;
    // If only some of the files have a front cover, a new one is for the others.
    bool addsMissingCovers() const;
    void addPicture(QXArtworkElem picture);
    void setPictureType(int row, const XStr &type);
    void clearPictures();

    void clearRow(int row);       // keeps a field without its value; removes a picture
    void tryRemoveRow(int row);   // a fixed field is cleared instead
    bool canUndoRowChange() const { return !rowChanges_.empty(); }   // only then are there edits
    int undoRowChange();   // the last one; returns the number of the restored row, or -1

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return 2; }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role = Qt::EditRole) override;

Q_SIGNALS:
    void edited();
    // A new row was given the name of a field that has a row already. It stays without a name.
    void fieldExists(const QPersistentModelIndex &added, const QPersistentModelIndex &existing);

private:
    int findSameField(const XStr &name) const;
    bool setName(int row, const XStr &name);
    bool keepsOwnPictures() const;
    QVariant nameData(const ZKTEditTagsEntry &entry, int role) const;
    QVariant valueData(int row, int role) const;
    bool setValue(int row, const QVariant &value);
    void emitEntryChanged(int row, const ZKTEditTagsEntry &before);

    struct RowChange {
        enum Kind { Removed, Changed, Added } kind;
        int row;
        std::optional<ZKTEditTagsEntry> entry = {};   // as it was
        QXArtworkElem picture = {};                   // if there is no entry
    };

    const bool albumArtOnly_;
    XStrList fixedFields_;
    std::vector<ZKTEditTagsEntry> entries_;
    XStrList removedNames_;
    std::vector<RowChange> rowChanges_;   // since importState
    ArtworkList pictures_, importedPictures_;
    XStrList replaceableTypes_;       // of the files' own pictures
    bool areCoversMissing_ = false;   // from some of the files
};

struct TagTableModel::Edits {
    std::vector<ZKTEditTagsEntry> entries;
    XStrList removedNames;
    std::vector<RowChange> rowChanges;
    ArtworkList pictures, importedPictures;
};
