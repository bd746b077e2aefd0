#include "apps/ripper/windows/tracks/track_list_view.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/clipboard_text.h"
#include "apps/ripper/windows/message.h"
#include "apps/ripper/windows/tracks/status_delegate.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/item_delegate.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/rating_stars.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QToolTip>

static int sectionOf(TrackColumn column)
{
    return static_cast<int>(column);
}

static int titleWidth(TrackColumn column)
{
    return QFontMetrics(boldFont()).horizontalAdvance(toQ(CDRipperColumns::describe(column).title)) +
           scaled(2 * Metrics::gap + 4);
}

namespace
{

// Shows locked check boxes as disabled. Their rows can still be selected.
class CheckDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        ItemDelegate::initStyleOption(option, index);
        option->state.setFlag(QStyle::State_Enabled, index.flags().testFlag(Qt::ItemIsUserCheckable));
    }
};

// Lets the user paste the titles of all tracks, for example, into an open one.
class TextDelegate : public ItemDelegate
{
public:
    TextDelegate(QObject *parent, std::function<bool()> pasteAll)
        : ItemDelegate(parent), pasteAll_(std::move(pasteAll))
    {
    }

protected:
    bool eventFilter(QObject *editor, QEvent *event) override
    {
        // Return has opened the title already that the user now double-clicks, which would select a word.
        auto *const field = qobject_cast<QLineEdit *>(editor);
        if (field && event->type() == QEvent::MouseButtonDblClick && IsDefaultTitle(toX(field->text()))) {
            field->selectAll();
            return true;
        }
        if (field && event->type() == QEvent::ContextMenu) {
            showMenu(field, static_cast<QContextMenuEvent *>(event)->globalPos());
            return true;
        }
        return (event->type() == QEvent::KeyPress &&
                static_cast<QKeyEvent *>(event)->matches(QKeySequence::Paste) && pasteAll_()) ||
               ItemDelegate::eventFilter(editor, event);
    }

private:
    void showMenu(QLineEdit *field, const QPoint &position)
    {
        QMenu *const menu = field->createStandardContextMenu();
        menu->setAttribute(Qt::WA_DeleteOnClose);
        const QString keys = QKeySequence(QKeySequence::Paste).toString(QKeySequence::NativeText);
        for (QAction *const action : menu->actions()) {
            if (!action->text().endsWith('\t' + keys))
                continue;
            auto *const paste = new QAction(action->icon(), action->text(), menu);
            paste->setEnabled(action->isEnabled());
            connect(paste, &QAction::triggered, field, [this, field] {
                if (!pasteAll_())
                    field->paste();
            });
            menu->insertAction(action, paste);
            menu->removeAction(action);
        }
        menu->popup(position);
    }

    std::function<bool()> pasteAll_;
};

}   // namespace

TrackListView::TrackListView(RipperSession &session)
    : ZKTTableView("tracks", "Tracks"), session_(session), model_(new TrackListModel(session.disc))
{
    model_->setParent(this);
    setModel(model_);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(editTriggers() | AnyKeyPressed);
    editEnterToNextRow = true;   // what is typed after Enter would otherwise be taken as rating keys
    returnOnlyEdits = true;      // after a title was typed on a data track, it must not start a rip
    setItemDelegateForColumn(sectionOf(TrackColumn::Check), new CheckDelegate(this));
    setItemDelegateForColumn(sectionOf(TrackColumn::Title),
                             new TextDelegate(this, [this] { return pasteAllTitles(); }));
    for (const TrackColumn column : {TrackColumn::Artist, TrackColumn::Composer, TrackColumn::Label,
                                     TrackColumn::Comment, TrackColumn::Year})
        setItemDelegateForColumn(sectionOf(column), new TextDelegate(this, [this] { return pasteColumn(); }));
    setItemDelegateForColumn(sectionOf(TrackColumn::RipState), new RipStatusDelegate(this));
    setItemDelegateForColumn(sectionOf(TrackColumn::Rating), new RatingDelegate(this));
    setUpHeader();

    connect(this, &QAbstractItemView::pressed, this, [this](const QModelIndex &cell) { clicked_ = cell; });
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        std::vector<size_t> tracks;
        for (const int row : selectedRows())
            if (model_->isTrackRow(row))
                tracks.push_back(model_->trackAt(row));
        session_.disc.setSelectedTracks(std::move(tracks));
    });
    connect(&session.disc, &ShownDisc::commitRequested, this, &TrackListView::commitEdit);
    connect(&session.disc, &ShownDisc::checksChanged, viewport(), qOverload<>(&QWidget::update));
    connect(&session.disc, &ShownDisc::ripStateChanged, this, &TrackListView::followRip);
    const auto onChanged = [this] { afterClick(this, [this] { showDifferentArtists(); }); };
    connect(&session.disc, &ShownDisc::metaChanged, this, onChanged);
    connect(&session.disc, &ShownDisc::trackListChanged, this, onChanged);
    connect(model_, &TrackListModel::modelReset, this, &TrackListView::refresh);
    connect(model_, &TrackListModel::modelReset, this, [this] {
        horizontalHeader()->setSortIndicator(-1, Qt::AscendingOrder);
        QToolTip::hideText();   // it would describe a track of the disc that was there before
    });
    connect(&session, &RipperSession::changed, this, &TrackListView::refresh);
    connect(&session, &RipperSession::changed, this, &TrackListView::restoreChecks);
    refresh();
}

// The column titles and two rows. On a very small screen, the layout may still give less.
QSize TrackListView::minimumSizeHint() const
{
    return {ZKTTableView::minimumSizeHint().width(), scaled(98)};
}

void TrackListView::refresh()
{
    model_->setEditable(!session_.isLocked());
    setEmptyMessage("disc", session_.noDiscMessage());
    for (int row = 0; row < model_->rowCount(); ++row)
        setRowHeight(row, scaled(row == model_->separatorRow() ? 7 : Metrics::rowHeight));
}

// Scrolls when the rip reaches the next track, unless the user has scrolled away from the previous one.
void TrackListView::followRip(size_t track)
{
    const auto rowOf = [this](size_t of) {
        int row = 0;
        while (model_->isTrackRow(row) && model_->trackAt(row) != of)
            ++row;
        return row;
    };
    if (!session_.isRipping())
        rippedTrack_.reset();
    else if (rippedTrack_ != track && IsBeingRead(session_.disc.tracks()[track].status)) {
        const auto isVisible = [&](size_t of) {
            return viewport()->rect().intersects(visualRect(model_->index(rowOf(of), 0)));
        };
        if (!rippedTrack_ || isVisible(*rippedTrack_))
            scrollTo(model_->index(rowOf(track), sectionOf(TrackColumn::Check)));
        rippedTrack_ = track;
    }
}

void TrackListView::setUpHeader()
{
    QHeaderView *const header = horizontalHeader();
    header->setSectionsMovable(true);
    header->setStretchLastSection(false);
    header->setSortIndicator(-1, Qt::AscendingOrder);
    setSortingEnabled(true);
    for (int section = 0; section < header->count(); ++section) {
        const auto column = static_cast<TrackColumn>(section);
        const bool isFixed = CDRipperColumns::describe(column).traits & CDRipperColumn::FixedWidth;
        header->setSectionResizeMode(section, isFixed ? QHeaderView::Fixed : QHeaderView::Interactive);
        int width = scaled(CDRipperColumns::width(column));
        if (CDRipperColumns::width(column) ==
            CDRipperColumns::describe(column).width)   // the user has not changed it
            width = std::max(width, titleWidth(column));
        header->resizeSection(section, width);
    }
    showColumns(CDRipperColumns::cfgColumns());

    connect(header, &QHeaderView::sectionMoved, this, [this] {
        if (!isUpdatingHeader_)
            storeColumns();
    });
    connect(header, &QHeaderView::sectionResized, this, [this](int section, int, int size) {
        if (isUpdatingHeader_)
            return;
        const auto column = static_cast<TrackColumn>(section);
        // Only the arrangement of the columns is lost.
        (void)CDRipperColumns::setWidth(column, qRound(size * 1000.0 / scaled(1000)));
        const CDRipperColumn &description = CDRipperColumns::describe(column);
        if (const int allowed = std::clamp(size, scaled(description.minWidth), scaled(description.maxWidth));
            size != allowed)
            setColumnWidth(section, allowed);
    });
    header->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(header, &QWidget::customContextMenuRequested, this, [this, header](const QPoint &position) {
        QMenu *const menu = newContextMenu(this);
        fillHeaderMenu(*menu);
        menu->popup(header->mapToGlobal(position));
    });
}

std::vector<TrackColumn> TrackListView::shownColumns() const
{
    std::vector<TrackColumn> columns;
    for (int position = 0; position < horizontalHeader()->count(); ++position)
        if (const int section = horizontalHeader()->logicalIndex(position); !isColumnHidden(section))
            columns.push_back(static_cast<TrackColumn>(section));
    return columns;
}

void TrackListView::showColumns(const std::vector<TrackColumn> &columns)
{
    const QScopedValueRollback updating(isUpdatingHeader_, true);
    QHeaderView *const header = horizontalHeader();
    for (int section = 0; section < header->count(); ++section)
        setColumnHidden(section, std::ranges::count(columns, static_cast<TrackColumn>(section)) == 0);
    for (int position = 0; const TrackColumn column : columns)
        header->moveSection(header->visualIndex(sectionOf(column)), position++);
    fitTitleColumn();
}

void TrackListView::storeColumns()
{
    std::vector<TrackColumn> columns = shownColumns();
    if (showsArtistForDisc_)
        std::erase(columns, TrackColumn::Artist);
    (void)CDRipperColumns::setCfgColumns(columns);   // only the arrangement of the columns is lost
}

// Otherwise nobody would see that artists and titles are mixed up, or that an artist was corrected for only
// one of the tracks.
void TrackListView::showDifferentArtists()
{
    const bool hasSeveral = session_.disc.isCompilation() || session_.disc.hasSeveralArtists();
    if (std::exchange(hadSeveralArtists_, hasSeveral) == hasSeveral)
        return;
    std::vector<TrackColumn> columns = shownColumns();
    const auto artist = std::ranges::find(columns, TrackColumn::Artist);
    const auto title = std::ranges::find(columns, TrackColumn::Title);
    if (hasSeveral && artist == columns.end())
        columns.insert(title == columns.end() ? title : title + 1, TrackColumn::Artist);
    else if (!hasSeveral && showsArtistForDisc_)
        columns.erase(artist);
    else
        return;
    showsArtistForDisc_ = hasSeveral;
    showColumns(columns);
}

void TrackListView::toggleColumn(TrackColumn column)
{
    if (column == TrackColumn::Artist)
        showsArtistForDisc_ = false;
    std::vector<TrackColumn> columns = shownColumns();
    const bool isAdded = std::erase(columns, column) == 0;
    if (isAdded)
        columns.push_back(column);
    showColumns(columns);
    storeColumns();
    if (isAdded) {   // it may be outside the view
        updateGeometries();
        horizontalScrollBar()->setValue(horizontalScrollBar()->maximum());
    }
}

// The title column uses the remaining width, but at least the one that the user gave it, or half of the usual
// one.
void TrackListView::fitTitleColumn()
{
    const QScopedValueRollback updating(isUpdatingHeader_, true);
    const int title = sectionOf(TrackColumn::Title), width = CDRipperColumns::width(TrackColumn::Title);
    const bool isUsual = width == CDRipperColumns::describe(TrackColumn::Title).width;
    const int left = viewport()->width() - (horizontalHeader()->length() - columnWidth(title));
    if (!isColumnHidden(title))
        setColumnWidth(title, std::max(left, scaled(width) / (isUsual ? 2 : 1)));
}

void TrackListView::resizeEvent(QResizeEvent *event)
{
    ZKTTableView::resizeEvent(event);
    fitTitleColumn();
}

void TrackListView::fillHeaderMenu(QMenu &menu)
{
    for (int section = sectionOf(TrackColumn::Title); section < model_->columnCount(); ++section) {
        const auto column = static_cast<TrackColumn>(section);
        QAction *const action = menu.addAction(toQ(CDRipperColumns::describe(column).title), this,
                                               [this, column] { toggleColumn(column); });
        action->setCheckable(true);
        action->setChecked(!isColumnHidden(section));
    }
    menu.addSeparator();
    menu.addAction("Default Columns", this, [this] {
        showsArtistForDisc_ = false;
        showColumns(CDRipperColumns::defaultColumns());
        storeColumns();
    });
}

void TrackListView::addRipCommand(QMenu &menu, const QString &title, const TrackTest &isRipped)
{
    QAction *const action = menu.addAction(title, this, [this, isRipped] {
        // An image can only be replaced as a whole, so its other tracks are ripped again, too.
        const bool ripsAll = session_.settings.profile().writesImage();
        std::vector<size_t> tracks = session_.disc.audioTracks();
        std::erase_if(tracks, [&](size_t index) {
            const TrackInfo &track = session_.disc.tracks()[index];
            return !isRipped(index, track) && !(ripsAll && track.checked);
        });
        Q_EMIT ripRequested(tracks);
    });
    const auto matches = [&](size_t index) { return isRipped(index, session_.disc.tracks()[index]); };
    action->setEnabled(session_.canRip() && std::ranges::any_of(session_.disc.audioTracks(), matches));
}

void TrackListView::rip(const std::vector<size_t> &tracks)
{
    if (const std::vector<size_t> checked = session_.disc.checkedTracks(); checked != tracks) {
        checksBefore_ = {session_.disc.trackList(), checked};
        session_.disc.setChecks(
            [&](size_t index, const TrackInfo &) { return std::ranges::count(tracks, index) > 0; });
    }
    session_.beginRip();
    restoreChecks();
}

// The next rip, perhaps with another profile, is for all tracks again.
void TrackListView::restoreChecks()
{
    if (session_.isLocked())
        return;
    const auto [disc, checked] = std::exchange(checksBefore_, {});
    if (const CDDATrackList::Pointer shown = session_.disc.trackList(); shown && disc.lock() == shown)
        session_.disc.setChecks(
            [&](size_t index, const TrackInfo &) { return std::ranges::count(checked, index) > 0; });
}

void TrackListView::fillContextMenu(QMenu &menu, int clickedRow)
{
    ShownDisc &disc = session_.disc;
    const auto addCheckCommand = [&](const QString &title, const TrackTest &isChecked) {
        menu.addAction(title, this, [&disc, isChecked] { disc.setChecks(isChecked); });
    };
    addCheckCommand("Check &All", [](size_t, const TrackInfo &) { return true; });
    addCheckCommand("&Uncheck All", [](size_t, const TrackInfo &) { return false; });
    addCheckCommand("&Invert Checks", [](size_t, const TrackInfo &track) { return !track.checked; });
    menu.addSeparator();
    const auto clicked =
        model_->isTrackRow(clickedRow) ? std::optional(model_->trackAt(clickedRow)) : std::nullopt;
    addRipCommand(menu, "Rip &This Track",
                  [clicked](size_t index, const TrackInfo &) { return index == clicked; });
    addRipCommand(menu, "Rip &Selected Tracks",
                  [selected = disc.selectedTracks()](size_t index, const TrackInfo &) {
                      return std::ranges::count(selected, index) > 0;
                  });
    addRipCommand(menu, "Rip Inaccurate Tracks",
                  [](size_t, const TrackInfo &track) { return track.record->ripInaccurate(); });
    addRipCommand(menu, "Rip Insecure Tracks",
                  [](size_t, const TrackInfo &track) { return track.record->ripInsecure(); });
    addRipCommand(menu, "Rip Mismatching Tracks",
                  [](size_t, const TrackInfo &track) { return track.record->ripMismatch(); });
    menu.addSeparator();
    menu.addAction("S&wap Artist and Title", this, [&disc] { swapArtistAndTitle(disc); })
        ->setEnabled(disc.isCompilation());
    menu.addAction("&Detect Artists in Titles", this, [this, &disc] {
        if (!detectArtistsInTitles(disc))
            tell(this, "The titles have no separator in common.",
                 "Each of them must contain the same one, such as \" - \" or \" / \". Add it where it is "
                 "missing.");
    });
    QMenu *const offsets = menu.addMenu("Track Number &Offset");
    for (const int delta : {10, 5, 1, -1, -5, -10})
        offsets->addAction(QString::asprintf("%+d", delta), this,
                           [&disc, delta] { disc.setTrackNumberOffset(disc.trackNumberOffset() + delta); });
    if (session_.isLocked() || disc.tracks().empty())
        for (QAction *action : menu.actions())
            action->setEnabled(false);
    fillHeaderMenu(*menu.addMenu("&Columns"));
}

// Without a selection, most commands of the context menu and the metadata boxes change all tracks. A right
// click that selected the row would make them look, and act, as if they were for this one only.
QItemSelectionModel::SelectionFlags TrackListView::selectionCommand(const QModelIndex &index,
                                                                    const QEvent *event) const
{
    const bool isRightClick = event && event->type() == QEvent::MouseButtonPress &&
                              static_cast<const QMouseEvent *>(event)->button() == Qt::RightButton;
    return isRightClick && selectedRows().isEmpty() ? QItemSelectionModel::NoUpdate
                                                    : ZKTTableView::selectionCommand(index, event);
}

void TrackListView::contextMenuEvent(QContextMenuEvent *event)
{
    QMenu *const menu = newContextMenu(this);
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    fillContextMenu(*menu, byKey ? currentIndex().row() : rowAt(event->pos().y()));
    connect(&session_.disc, &ShownDisc::trackListChanged, menu, &QMenu::close);
    menu->popup(event->globalPos());
}

void TrackListView::copy()
{
    const QList<int> rows = selectedRows();
    const QModelIndex cell = rows.size() == 1 ? currentIndex().siblingAtRow(rows[0]) : QModelIndex();
    const QVariant text = cell.data(Qt::EditRole);
    if (!cell.flags().testFlag(Qt::ItemIsEditable) || text.typeId() != QMetaType::QString)
        copyDisc();
    else if (!text.toString().isEmpty())
        QGuiApplication::clipboard()->setText(text.toString());
}

void TrackListView::copyDisc()
{
    if (const XStr text = copyMetadata(session_.disc, shownColumns()); !text.IsEmpty())
        QGuiApplication::clipboard()->setText(toQ(text));
}

bool TrackListView::pasteColumn()
{
    const QString text = QGuiApplication::clipboard()->text();
    if (!text.trimmed().contains('\n') || text.contains('\t'))
        return false;
    commitEdit();
    return pasteIntoColumn(true);
}

void TrackListView::paste()
{
    if (!pasteIntoColumn(false))
        pasteDisc();
}

// The clipboard may still hold something else. A single line is only for the selected title.
void TrackListView::pasteDisc()
{
    if (session_.isLocked())
        return;
    const QString text = QGuiApplication::clipboard()->text();
    const bool isList = text.trimmed().contains('\n');
    const auto paste = [this, text, isList] {
        // A menu closes the editor of a title, and its row may not stay selected. A single copied title is
        // nevertheless meant for that row.
        const bool isUnselected = selectedRows().isEmpty() && currentIndex().isValid();
        if (isUnselected)
            selectRows({currentIndex().row()});
        const bool isOnData =
            model_->isTrackRow(currentIndex().row()) && session_.disc.selectedTracks().empty();
        if (isList || !isOnData)   // a data track takes no title
            pasteMetadata(session_.disc, toX(text));
        // After a list, the artist that is typed next is meant for the disc, not for the row that was
        // clicked.
        if (isUnselected || isList)
            clearSelection();
    };
    if (!isList)
        return paste();
    confirmLossOfEdits(session_.disc, this, "Replace", "The text on the clipboard takes its place.", paste,
                       tagsAfterPaste(session_.disc, toX(text)));
}

static bool isNumberedList(const QString &text)
{
    static const QRegularExpression numbers("(?:^|\\n)\\s*0?1[.)\\s].*\\n\\s*0?2[.)\\s]");
    return text.contains(numbers);
}

bool TrackListView::pasteAllTitles()
{
    const QString text = QGuiApplication::clipboard()->text();
    const qsizetype lines = text.split('\n', Qt::SkipEmptyParts).size();
    const ShownDisc &disc = session_.disc;
    if (lines < std::max<qsizetype>(std::ssize(disc.withoutExtraTracks(disc.checkedTracks())), 2) &&
        !isNumberedList(text))
        return false;
    commitEdit();
    pasteDisc();
    return true;
}

// Typed letters are for the clicked text of the selected track, or else for its title.
bool TrackListView::edit(const QModelIndex &index, EditTrigger trigger, QEvent *event)
{
    if (trigger != AnyKeyPressed)
        return ZKTTableView::edit(index, trigger, event);
    const int column =
        isEditable(index.row(), index.column()) ? index.column() : sectionOf(TrackColumn::Title);
    if (!selectedRows().contains(index.row()) || !isEditable(index.row(), column))
        return false;
    const QModelIndex cell = index.siblingAtColumn(column);
    selectionModel()->setCurrentIndex(cell, QItemSelectionModel::NoUpdate);
    return ZKTTableView::edit(cell, trigger, event);
}

// Return opens the next title. If the user then leaves it unchanged, or has typed the last one, its row would
// stay selected, and what is typed into the metadata boxes next would reach only that track. On a
// compilation, it may well be meant for this track.
void TrackListView::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint)
{
    ZKTTableView::closeEditor(editor, hint);
    const int next = currentIndex().row() + 1;
    const bool isLast = !model_->isTrackRow(next) || !session_.disc.tracks()[model_->trackAt(next)].isAudio;
    if (state() != EditingState && hasEditorMoved() && (isLast || !ItemDelegate::isModified(editor)) &&
        !session_.disc.isCompilation())
        clearSelection();
}

void TrackListView::keyPressEvent(QKeyEvent *event)
{
    if (event->matches(QKeySequence::Copy))
        return copy();
    if (event->matches(QKeySequence::Paste))
        return paste();
    if (!rateSelectedTracks(event))
        ZKTTableView::keyPressEvent(event);
}

// Whether a list has numbers, lengths or artists beside the titles.
static bool looksLikeTrackList(const QString &text)
{
    static const QRegularExpression lengthOrArtist("\\d:\\d\\d|\\s[-–—]\\s");
    return isNumberedList(text) || text.contains(lengthOrArtist);
}

// Pastes into the clicked column if the user means it. A list only goes to columns that the user has added,
// since a click in the others may just have selected the track, unless one of their cells is open. Artists
// are often pasted after the titles.
bool TrackListView::pasteIntoColumn(bool isOpen)
{
    QList<int> rows = selectedRows();
    if (rows.isEmpty())
        rows << currentIndex().row();
    const QModelIndex first = currentIndex().siblingAtRow(rows[0]);
    QModelIndexList cells;   // for the lines of a list; data tracks have none
    for (int row = first.row(); model_->isTrackRow(row); ++row)
        if (first.siblingAtRow(row).flags() & Qt::ItemIsEditable)
            cells << first.siblingAtRow(row);
    const auto isColumn = [&](TrackColumn column) { return first.column() == sectionOf(column); };
    const bool isAdded = isColumn(TrackColumn::Composer) || isColumn(TrackColumn::Label) ||
                         isColumn(TrackColumn::Comment) || isColumn(TrackColumn::Year);
    const bool isShownAnyway = isColumn(TrackColumn::Artist) || isColumn(TrackColumn::Genre);
    QString text = QGuiApplication::clipboard()->text();
    if (text.endsWith('\n'))
        text.chop(1);   // an empty first line is an empty cell
    if (cells.isEmpty() || !(isAdded || isShownAnyway) || text.trimmed().isEmpty() || text.contains('\t') ||
        isCopiedMetadata(toX(text)))
        return false;
    const auto lacksTitle = [this](size_t track) {
        return IsDefaultTitle(session_.disc.tracks()[track].tags.GetValue(L"Title"));
    };
    QStringList lines = text.split('\n');
    if (lines.size() == 1) {
        if (!isAdded && lacksTitle(model_->trackAt(first.row())))
            return false;
        for (const int row : rows)
            model_->setData(first.siblingAtRow(row), text, Qt::EditRole);
        return true;
    }
    const std::vector<size_t> tracks = session_.disc.audioTracks();
    const bool areNames = !looksLikeTrackList(text) && lines.size() <= cells.size();
    const bool isMeant =
        isAdded ? !std::ranges::all_of(tracks, lacksTitle)
                : isColumn(TrackColumn::Artist) && std::ranges::none_of(tracks, lacksTitle) && areNames;
    if (!isOpen && !isMeant)
        return false;
    if (lines.size() > cells.size())
        lines.removeAll("");   // between paragraphs, as opposed to an empty cell of a table
    for (qsizetype i = 0; i < std::min(lines.size(), cells.size()); ++i)
        model_->setData(cells[i], lines[i], Qt::EditRole);
    clearSelection();   // a click into the next column would open its cell
    return true;
}

// The keyboard selects whole rows, so the rating keys work in every column, except where a text was clicked:
// titles such as "4 Seasons" begin with one.
bool TrackListView::rateSelectedTracks(QKeyEvent *event)
{
    const int section = sectionOf(TrackColumn::Rating);
    const bool isTextClicked = clicked_.isValid() && clicked_ == currentIndex() &&
                               clicked_.column() != section &&
                               isEditable(clicked_.row(), clicked_.column()) && selectedRows().size() == 1;
    if (state() == EditingState || isColumnHidden(section) || event->modifiers() & Qt::ControlModifier ||
        (isTextClicked && isTypedText(*event)))
        return false;
    bool rated = false;
    for (const int row : selectedRows())
        rated |= itemDelegateForColumn(section)->editorEvent(event, model_, {}, model_->index(row, section));
    return rated;
}

// Also paints the separator, and the number of checked tracks, whose text is wider than its column.
void TrackListView::paintEvent(QPaintEvent *event)
{
    ZKTTableView::paintEvent(event);
    if (model_->rowCount() == 0)
        return;
    QPainter painter(viewport());
    painter.fillRect(0, rowViewportPosition(model_->separatorRow()) + scaled(3), viewport()->width(), 1,
                     hairlineColor(palette()));
    const QModelIndex count = model_->index(model_->summaryRow(), sectionOf(TrackColumn::Check));
    painter.setFont(boldFont());
    painter.drawText(visualRect(count).translated(scaled(Metrics::tableMargin), 0),
                     Qt::AlignVCenter | Qt::TextDontClip, count.data(Qt::AccessibleTextRole).toString());
}
