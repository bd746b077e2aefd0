#pragma once

#include "conversion/file_name_check.h"

#include <QAbstractTableModel>

#include <set>

// Lists the existing files at the destinations of the outputs. Edits change the state directly; whether files
// with the new names exist is checked in the background.
class ExistingFilesModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { Destination, Extension, Source, Status, ColumnCount };

    // Outputs that got a number because another song has their name are listed, too. Files that are also
    // sources of the conversion, or that may have nothing to do with it, are overwritten only if the user
    // checks them. If several outputs have the same name, at most one of them is checked.
    ExistingFilesModel(std::shared_ptr<ZKTCheckFilenamesState> state, QObject *parent);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return ColumnCount; }
    QVariant headerData(int column, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

    // Playlists are only unchecked one by one, and sources that may be converted already only checked so.
    void toggleAll(bool checked);
    void uncheckExisting();
    void uncheckUpToDate();
    void checkRows(const QList<int> &rows, bool checked);
    void appendToNames(const QString &suffix);
    void replaceOtherSongs();   // by the checked songs that got a number because of them
    size_t replaceableSongCount() { return findReplaceableSongs().size(); }
    size_t overwriteCount() const;
    size_t outdatedCount() const;                // of the files whose originals have changed
    size_t incompleteCount() const;              // of those that may be incomplete
    size_t unlistedCount() const;                // of the outputs with names that are free
    bool hasNumberedSongs() const;               // because others have their names
    bool hasSkippedFiles() const;                // which exist and are not replaced
    std::set<XFileName> existingFiles() const;   // those that are listed
    bool canRename() const;        // any of the files; encoders choose the names of images and pieces
    bool isConversion() const;     // false in the ripper, whose tracks are not files
    bool hasSourceFiles() const;   // a row's existing file is also a source
    bool showsSources() const;     // false if there are only images of a disc, or playlists
    // Even if all songs are skipped, a missing playlist is written, and a checked one completed.
    bool writesPlaylist() const;
    bool isCheckingFiles() const { return pendingChecks_ > 0; }
    void permitReplacing();   // of the checked files, if they are unchanged since they were found

Q_SIGNALS:
    void entriesChanged();

private:
    struct Row {
        ZKTCheckFileNamesEntry *entry;
        XFileName path;             // the destination, or another file that the entry writes
        bool isFurtherFile;         // unchecking it does not skip the entry
        bool isOfBatch = false;     // written if any entry of the encoder is checked
        bool isReplaced = true;     // the check mark if isFurtherFile
        bool isUndecided = false;   // neither replaced nor refused
        std::vector<ZKTCheckFileNamesEntry *> sharedWith = {};   // other entries that write the file
    };
    std::vector<Row *> findReplaceableSongs();
    static bool isOfOneTrack(const Row &row) { return !row.isOfBatch && row.sharedWith.empty(); }
    void findRenamedSongs();
    XStr sourceOf(const Row &row) const;
    XStr findCommonFolder() const;
    const ZKTExistingFile *found(const Row &row) const;
    bool mayBeIncomplete(const Row &row) const;
    bool isOutdated(const Row &row) const;
    bool isChecked(const Row &row) const { return row.isFurtherFile ? row.isReplaced : isEntryChecked(row); }
    bool isEntryChecked(const Row &row) const;
    void setChecked(Row &row, bool checked);
    void setEntryChecked(ZKTCheckFileNamesEntry &entry, bool checked);
    void keepOneCheckedForEachFile(const ZKTCheckFileNamesEntry *preferred = nullptr);
    QVariant statusData(const Row &row, int role) const;
    bool needsName(const ZKTCheckFileNamesEntry &entry) const;
    std::multiset<XStr> listNeededNames() const;   // in lower case
    void rename(Row &row, const XStr &name, std::multiset<XStr> &neededNames);
    void setDestination(Row &row, const XStr &path);   // and the names of its companions
    void adoptSpelling(Row &row);
    void keepDecisionsOfSkippedEntries();
    void checkRenamedFiles(std::vector<ZKTCheckFileNamesEntry *> renamed);
    void emitChanges();

    std::shared_ptr<ZKTCheckFilenamesState> state_;
    std::vector<Row> rows_;
    // The new outputs of songs whose old files have the names of others, by the destinations of these files.
    std::map<XFileName, ZKTCheckFileNamesEntry *> renamedSongs_;
    std::set<const ZKTCheckFileNamesEntry *> typedNames_;   // that were not looked up yet
    XStr sourceFolder_;                                     // contains all sources
    std::map<XFileName, ZKTExistingFile> &existingFiles_;   // in state_
    int pendingChecks_ = 0;
};
