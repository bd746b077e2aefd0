#pragma once

#include "apps/ripper/state/session.h"
#include "apps/ripper/state/tracks/track_list_model.h"
#include "ui/toolkit/table_view.h"

class QMenu;

// The table of tracks. The header has a menu to choose columns, and the rows have a context menu.
class TrackListView : public ZKTTableView
{
    Q_OBJECT

public:
    explicit TrackListView(RipperSession &session);
    QSize minimumSizeHint() const override;
    void rip(const std::vector<size_t> &tracks);   // only these are checked until the rip ends

public Q_SLOTS:
    // The Edit menu calls these slots by name.
    void copy();    // the clicked text, if only its track is selected, or the disc
    void paste();   // into the clicked column, if the user means it
    // Copy and paste the metadata of the checked tracks as text.
    void copyDisc();
    void pasteDisc();
    bool pasteAllTitles();   // returns false if the clipboard may hold a single title

Q_SIGNALS:
    void ripRequested(const std::vector<size_t> &tracks);

protected:
    bool edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index,
                                                         const QEvent *event) const override;

private:
    using TrackTest = std::function<bool(size_t, const TrackInfo &)>;

    void setUpHeader();
    std::vector<TrackColumn> shownColumns() const;   // in the order from left to right
    void fillHeaderMenu(QMenu &menu);
    void fillContextMenu(QMenu &menu, int clickedRow);
    void showColumns(const std::vector<TrackColumn> &columns);
    void toggleColumn(TrackColumn column);
    void storeColumns();
    void showDifferentArtists();
    void fitTitleColumn();
    void followRip(size_t track);
    bool rateSelectedTracks(QKeyEvent *event);
    bool pasteColumn();
    bool pasteIntoColumn(bool isOpen);
    void addRipCommand(QMenu &menu, const QString &title, const TrackTest &isRipped);
    void restoreChecks();
    void refresh();

    RipperSession &session_;
    TrackListModel *model_;
    QPersistentModelIndex clicked_;
    std::optional<size_t> rippedTrack_;   // the one that is being read
    // The checked tracks of a disc before others were chosen to be ripped.
    std::pair<std::weak_ptr<CDDATrackList>, std::vector<size_t>> checksBefore_;
    bool hadSeveralArtists_ = false;
    // The column "Artist" is only shown for this disc, and is not stored.
    bool showsArtistForDisc_ = false;
    bool isUpdatingHeader_ = false;   // set while the program changes the header, as opposed to the user
};
