/*
 * Runs the tag editor as a stack of pages: waiting, editing, no files and writing. The tags, edits
 * and undo steps are held by context_. The panel passes user actions to it, and refresh() picks
 * the page and the state of the controls from its phase whenever it reports a change. What the
 * user is still typing lives in a cell editor of the table, so most actions commit that edit
 * first. Saving goes through askAndUpdate(), which checks names and asks its questions, and then
 * beginUpdate(), which writes and reports. Questions and messages answer through callbacks, so the
 * work after them is passed along as functions.
 */
#include "ui/tageditor/edit_tags.h"

#include "core/files/paths.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/tageditor/artwork_handler.h"
#include "ui/tageditor/tag_delegate.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/list_sheet.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/message_panels.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QBasicTimer>
#include <QClipboard>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPushButton>
#include <QShortcut>
#include <QStackedWidget>
#include <QToolButton>

namespace
{

using Phase = ZKTEditTagsCtx::Phase;

struct Question {
    QString text, detail, acceptText;
};

// Asks one after the other, until the user cancels.
void askAll(QWidget *parent, std::vector<Question> questions, const std::function<void()> &accepted)
{
    // With no questions left, or none to begin with, the caller's work starts right away.
    if (questions.empty())
        return accepted();
    const Question first = questions.front();
    questions.erase(questions.begin());
    // The callback holds copies of the remaining questions and of the final function, so it
    // doesn't depend on this call still running. Declining drops both, and nothing after that
    // question happens.
    ask(parent, first.text, first.detail, first.acceptText, [=](bool isAccepted) {
        if (isAccepted)
            askAll(parent, questions, accepted);
    });
}

// The page shown while files are written. It isn't told about progress but reads it from the
// context four times a second, and only while it is visible.
class ZKTEditTagsWrite : public QXPleaseWaitDialog
{
public:
    explicit ZKTEditTagsWrite(ZKTEditTagsCtx &context) : context_(context) {}

private:
    bool showCancel() const override { return true; }
    void onCancel() override { context_.cancelUpdate(); }
    void showEvent(QShowEvent *event) override
    {
        QXPleaseWaitDialog::showEvent(event);
        // Sets the text at once. Otherwise the text of an earlier write would stay until the first
        // timer event, 250 ms later.
        showProgress();
        timer_.start(250, this);
    }
    void hideEvent(QHideEvent *) override { timer_.stop(); }
    void timerEvent(QTimerEvent *) override { showProgress(); }

    void showProgress()
    {
        const size_t files = context_.updateProgress().files, done = context_.updateProgress().done;
        // The count of finished files is one behind the file in progress: with 2 of 5 done, the
        // text says file 3 of 5. When all 5 are done the plain text is used, since it would
        // otherwise say 6 of 5.
        setMessage(files > 1 && done < files
                       ? QString("Updating the tags of file %1 of %2...").arg(done + 1).arg(files)
                       : "Updating Tags");
    }

    ZKTEditTagsCtx &context_;
    QBasicTimer timer_;
};

QString fileCountText(size_t count)
{
    return formatCount(static_cast<int64_t>(count), "file");
}

// Copied files also have their paths as text, and a browser's picture can have its address.
bool clipboardHasText()
{
    const QMimeData *const data = QApplication::clipboard()->mimeData();
    // Text counts only if nothing better comes with it. A picture whose text has the scheme
    // "https" is taken as a picture, while a picture with ordinary text beside it still counts as
    // text.
    return data && data->hasText() && !data->hasUrls() &&
           !(data->hasImage() && QUrl(data->text().trimmed()).scheme().startsWith("http"));
}

// Makes a table of names and values. The first column is as wide as a picture, or wider if the names need it.
ZKTTableView *makeTable(const char *name, const QString &accessibleName, QAbstractItemModel *model)
{
    auto *const table = new ZKTTableView(name, accessibleName);
    table->setModel(model);
    table->setSelectionMode(QAbstractItemView::SingleSelection);
    table->setRowLines(true);
    table->horizontalHeader()->hide();
    const auto fitNames = [table] {
        table->resizeColumnToContents(0);
        // Before scaling, a column that needs 90 becomes 150, one that needs 200 stays, and one
        // that needs 300 is cut to 240, so that long names leave room for the values.
        table->setColumnWidth(0, std::clamp(table->columnWidth(0), scaled(150), scaled(240)));
    };
    // Both signals are needed: a reset brings other rows, while an edited name changes only the
    // data. With the table as context object, the connections end when it is deleted.
    QObject::connect(model, &QAbstractItemModel::modelReset, table, fitNames);
    QObject::connect(model, &QAbstractItemModel::dataChanged, table, fitNames);
    return table;
}

}   // namespace

// The window shares ownership of the editor through the shared pointer. The local one ends with
// this function, so the returned plain pointer is valid only as long as the window keeps its
// panel.
ZKTEditTags *ZKTEditTags::beginWithFiles(const XStrList &filesOrFolders,
                                         std::shared_ptr<ZKTEditTagsDelegate> delegate)
{
    const auto editor = std::make_shared<ZKTEditTags>(filesOrFolders, std::move(delegate));
    ZKTPanelHostBase *const window = ZKTPanelHostBase::newWindow();
    window->suppressReturnToLauncher = true;
    window->setCurrentPanel(editor);
    window->bringToFront();
    return editor.get();
}

// The member order in the class matters: context_ is declared first, so it exists before
// writePage_ takes a reference to it. The tables must be made before the shortcuts, which are
// attached to mainTable_.
ZKTEditTags::ZKTEditTags(const XStrList &filesOrFolders, std::shared_ptr<ZKTEditTagsDelegate> delegate)
    : context_(filesOrFolders, std::move(delegate)), pages_(new QStackedWidget), editorPage_(new QWidget),
      noFilesPage_(new FWMessageView("No supported audio files selected to edit tags.")),
      waitPage_(new QXPleaseWaitDialog), writePage_(new ZKTEditTagsWrite(context_))
{
    QVBoxLayout *const column = columnLayout(editorPage_, 0, 0);
    column->addWidget(makeToolbar());
    column->addWidget(makeTables(), 1);
    column->addWidget(makeFooter());
    // A stacked widget shows the first page it gets, so the wait page is visible until refresh()
    // chooses another.
    for (QWidget *page : std::initializer_list<QWidget *>{waitPage_, editorPage_, noFilesPage_, writePage_})
        pages_->addWidget(page);
    columnLayout(this)->addWidget(pages_);
    addShortcuts();

    waitPage_->setMessage("Reading ID Tags");
    connect(&context_, &ZKTEditTagsCtx::filesLoaded, this, &ZKTEditTags::onInfoLoaded);
    connect(&context_, &ZKTEditTagsCtx::changed, this, &ZKTEditTags::refresh);
}

// Deletes the views before the models that they show.
ZKTEditTags::~ZKTEditTags()
{
    // Without this, a change reported during the destruction would call refresh() on pages that
    // are already gone.
    context_.disconnect(this);
    // Members are destroyed before the base class deletes its child widgets. Left to the base
    // class, the tables would outlive context_ and the models in it.
    delete pages_;
}

QWidget *ZKTEditTags::makeToolbar()
{
    auto *const toolbar = new Toolbar;
    tagsTab_ = toolButton("tags", "&Tags", "tags");
    infoTab_ = toolButton("info", "&Info", "info-circle");
    for (QAbstractButton *tab : {tagsTab_, infoTab_}) {
        tab->setCheckable(true);
        toolbar->row()->addWidget(tab);
        // A click toggles a checkable button, so a click on the open tab would uncheck it. The
        // refresh() at the end of selectTab() sets both buttons again from the table that is
        // shown.
        connect(tab, &QAbstractButton::clicked, this, [this, tab] { selectTab(tab == infoTab_); });
    }

    multiItemPicker_ = new QComboBox;
    multiItemPicker_->setObjectName("picker");
    multiItemPicker_->setAccessibleName("Files to edit");
    // The width doesn't follow the longest file name, which could otherwise push the other
    // controls out of the toolbar.
    multiItemPicker_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    multiItemPicker_->setMinimumWidth(scaled(220));
    multiItemPicker_->setMaxVisibleItems(20);
    // This signal comes only from the user's choice, so refresh() can set the index without
    // switching files again. Item 0 stands for all files and gives -1; item 1 gives 0, the first
    // file.
    connect(multiItemPicker_, &QComboBox::activated, this,
            [this](int item) { switchFiles([&] { context_.setSingleEdit(item - 1); }); });
    const auto stepButton = [this](const char *name, const QString &text, const char *iconName,
                                   int direction) {
        QToolButton *const button = iconButton(name, text, iconName);
        button->setShortcut(Qt::CTRL | (direction < 0 ? Qt::Key_PageUp : Qt::Key_PageDown));
        connect(button, &QToolButton::clicked, this,
                [this, direction] { switchFiles([&] { context_.cycleFiles(direction); }); });
        return button;
    };
    filePicker_ = new QWidget;
    QHBoxLayout *const row = rowLayout(filePicker_, 0, 4);
    row->addWidget(stepButton("previous", "Previous File", "chevron-left", -1));
    row->addWidget(multiItemPicker_);
    row->addWidget(stepButton("next", "Next File", "chevron-right", 1));

    toolbar->row()->addStretch();
    toolbar->row()->addWidget(filePicker_);
    toolbar->row()->addWidget(helpButton(panelHelpURL()));
    return toolbar;
}

QWidget *ZKTEditTags::makeTables()
{
    // The controls of a removed picture would take the focus with them, and Undo needs it in the table. The
    // table deletes them on the same signal, so this must be connected first.
    connect(&context_.tags(), &TagTableModel::rowsAboutToBeRemoved, this, [this] {
        if (mainTable_->isAncestorOf(QApplication::focusWidget()))
            mainTable_->setFocus();
    });
    // The function connected above looks up mainTable_ when the signal arrives, so it may be
    // connected before the table is made here.
    mainTable_ = makeTable("mainTable", "Tags", &context_.tags());
    mainTable_->setItemDelegate(new TagDelegate(context_.tags(), mainTable_));
    mainTable_->setAutoRowHeight(true);
    mainTable_->editEnterToNextRow = true;
    mainTable_->setEditTriggers(mainTable_->editTriggers() | QAbstractItemView::AnyKeyPressed);
    mainTable_->setEmptyMessage("images", "Drop a picture here to add it.");
    mainTable_->setContextMenuPolicy(Qt::CustomContextMenu);
    artworkHandler_ = new ZKTEditArtworkHandler(context_, mainTable_);
    connect(mainTable_, &ZKTTableView::deleteRequested, this, [this] {
        // If the row disappeared, the next field would get what the user types for this one.
        context_.tags().clearRow(selectedRow());
    });
    connect(mainTable_, &ZKTTableView::newRequested, this, &ZKTEditTags::addField);
    connect(mainTable_, &ZKTTableView::returnPressed, this, [this] { openRow(selectedRow()); });
    // Handles only cells that can't be edited. openRow() then edits the value beside the cell or,
    // in a row without a field, shows the picture.
    connect(mainTable_, &ZKTTableView::doubleClicked, this, [this](const QModelIndex &cell) {
        if (!(cell.flags() & Qt::ItemIsEditable))
            openRow(cell.row());
    });
    connect(mainTable_, &QWidget::customContextMenuRequested, this, &ZKTEditTags::showContextMenu);
    connect(mainTable_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &ZKTEditTags::refresh);
    // Keeps the current cell in the value column, so that typing starts an edit there.
    connect(mainTable_->selectionModel(), &QItemSelectionModel::currentChanged, this,
            [this](const QModelIndex &cell) {
                // Rows without a field are left alone. NoUpdate moves the current cell but keeps
                // the selection. The move sends this signal again, but that call finds an editable
                // cell and stops; setting the same cell twice sends nothing.
                if (context_.tags().entryAt(cell.row()) && !(cell.flags() & Qt::ItemIsEditable))
                    mainTable_->selectionModel()->setCurrentIndex(
                        cell.siblingAtColumn(TagTableModel::ValueColumn), QItemSelectionModel::NoUpdate);
            });

    // Queued, since the editor of the name must close first.
    connect(&context_.tags(), &TagTableModel::fieldExists, this, &ZKTEditTags::editExistingField,
            Qt::QueuedConnection);

    infoTable_ = makeTable("infoTable", "Properties", &context_.info());
    infoTable_->setEmptyMessage("info-circle", "No properties could be read.");
    tabs_ = new QStackedWidget;
    tabs_->setBackgroundRole(QPalette::Base);
    tabs_->setAutoFillBackground(true);
    tabs_->setContentsMargins(scaled(Metrics::gap), 0, scaled(Metrics::gap), 0);
    tabs_->addWidget(mainTable_);
    tabs_->addWidget(infoTable_);
    return tabs_;
}

QWidget *ZKTEditTags::makeFooter()
{
    auto *const footer = new Footer(Metrics::tableMargin);
    auto *const menu = new QMenu(footer);
    menu->setObjectName("actionsMenu");
    // The menu is filled anew at each opening, so its commands fit the files and the selection of
    // that moment.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillActionsMenu(menu); });
    add_ = iconButton("add", context_.albumArtOnly() ? "Add Artwork" : "Add Field", "plus-lg");
    remove_ = iconButton("remove", "Remove", "dash-lg");
    actions_ = menuButton("actions", "Artwork and More", menu);
    for (QWidget *button : {add_, remove_, actions_})
        footer->addLeading(button);
    cancel_ = pushButton("close", "Cancel");
    apply_ = pushButton("apply", "&Apply");
    QPushButton *const ok = primaryButton("ok", "&OK");
    footer->buttons()->addButton(cancel_, QDialogButtonBox::RejectRole);
    // These roles place Apply next to OK; ApplyRole would place it before Cancel.
    footer->buttons()->addButton(apply_, QDialogButtonBox::NoRole);
    footer->buttons()->addButton(ok, QDialogButtonBox::YesRole);

    connect(add_, &QAbstractButton::clicked, this, &ZKTEditTags::addField);
    connect(remove_, &QAbstractButton::clicked, this, [this] { removeRow(selectedRow()); });
    connect(cancel_, &QAbstractButton::clicked, this, &ZKTEditTags::panelCancel);
    connect(apply_, &QAbstractButton::clicked, this, [this] { askAndUpdate(); });
    // Closes without asking, since beginUpdate() calls this only after a complete update. If a
    // question is declined or a file fails, the window stays open.
    connect(ok, &QAbstractButton::clicked, this,
            [this] { askAndUpdate([this] { host()->closeWithoutAsking(); }); });
    return footer;
}

void ZKTEditTags::addShortcuts()
{
    new QShortcut(QKeySequence::Save, this, this, [this] { askAndUpdate(); });
    // Works while the focus is anywhere in the panel, whereas Copy and Paste below need it on the
    // table itself. An open cell editor therefore handles those two for its own text.
    new QShortcut(QKeySequence::Undo, this, this, &ZKTEditTags::undoEdit, Qt::WidgetWithChildrenShortcut);
    new QShortcut(
        QKeySequence::Copy, mainTable_, this, [this] { copyField(selectedRow()); }, Qt::WidgetShortcut);
    new QShortcut(
        QKeySequence::Paste, mainTable_, this,
        [this] {
            // Text goes into the selected field. Without such a field, or if the clipboard holds
            // files or a picture, the content is offered as artwork instead.
            if (context_.tags().entryAt(selectedRow()) && clipboardHasText())
                pasteIntoField(selectedRow());
            else
                artworkHandler_->pasteArtworkFrom(QApplication::clipboard()->mimeData());
        },
        Qt::WidgetShortcut);
}

QString ZKTEditTags::panelName() const
{
    return context_.files().size() == 1 ? toQ(GetFileName(context_.files()[0].url)) : "Edit Tags";
}

// Runs once, when the files are known. A second run would append all the names to the picker
// again.
void ZKTEditTags::onInfoLoaded()
{
    // The first item stands for all files, which puts each file one place after its index. The
    // picker's handler and refresh() both count on this shift.
    QStringList items{fileCountText(context_.files().size())};
    for (const ZKTEditTagsIntermediate &file : context_.files())
        items << toQ(GetFileName(file.url));
    multiItemPicker_->addItems(items);
    filePicker_->setVisible(context_.files().size() > 1);

    // Read-only files show just the properties, and an editor for artwork shows just the table of
    // tags. Neither has anything to switch to, so the tabs are hidden in both cases.
    const bool isReadOnly = context_.IDTagsReadOnly();
    for (QWidget *tab : {tagsTab_, infoTab_})
        tab->setVisible(!isReadOnly && !context_.albumArtOnly());
    // OK isn't in this list. It stays as the way to close the window, since without edits there is
    // nothing to write.
    for (QWidget *control : {add_, remove_, actions_, cancel_, apply_})
        control->setVisible(!isReadOnly);
    tabs_->setCurrentWidget(isReadOnly ? infoTable_ : mainTable_);
    // The wait page has done its first job. From now on it appears in other phases, for which the
    // text about reading would be wrong.
    waitPage_->setMessage("One moment please...");
    // The name of the panel depends on the number of files, so the host has to ask for it again.
    if (host())
        host()->panelNameChanged();
    const auto &[unreadable, hidden] = context_.leftOutFiles();
    if (!unreadable.IsEmpty())
        tell(this, "Some files or folders could not be read, and are left out.", firstLines(unreadable));
    if (!hidden.IsEmpty())
        tell(this, "Some files are left out, since their names begin with a dot.", firstLines(hidden));
    if (!context_.canWriteTags())
        tell(this, "These tags can be viewed, but not changed.",
             "Tags can't be written to files of this format.");
}

// Brings the controls in line with the context and the selection. It changes no tags, so it can be
// called at any time and as often as needed.
void ZKTEditTags::refresh()
{
    const Phase phase = context_.phase();
    const auto &[unreadable, hidden] = context_.leftOutFiles();
    // Files that could not be read take precedence over those with a leading dot, as the message
    // has room for one reason.
    if (phase == Phase::NoFiles && !unreadable.IsEmpty())
        noFilesPage_->setMessage("These files or folders could not be read:\n\n" + firstLines(unreadable));
    else if (phase == Phase::NoFiles && !hidden.IsEmpty())
        noFilesPage_->setMessage("The names of these files begin with a dot:\n\n" + firstLines(hidden));
    // Each phase not named here gets the wait page, including the one in which panelShouldClose()
    // refuses to close.
    QWidget *const page = phase == Phase::Editing   ? editorPage_
                          : phase == Phase::NoFiles ? static_cast<QWidget *>(noFilesPage_)
                          : phase == Phase::Writing ? writePage_
                                                    : waitPage_;
    // The focus moves only when the page changes. As this runs on every change and selection, it
    // would otherwise pull the focus out of a field or the picker.
    if (page != pages_->currentWidget()) {
        pages_->setCurrentWidget(page);
        (page == editorPage_ ? tabs_->currentWidget() : page)->setFocus();
    }
    const bool showsTags = tabs_->currentWidget() == mainTable_;
    tagsTab_->setChecked(showsTags);
    infoTab_->setChecked(!showsTags);
    // With all files shown, singleEdit() is -1 and selects item 0; file 0 selects item 1.
    multiItemPicker_->setCurrentIndex(context_.singleEdit() + 1);
    add_->setEnabled(showsTags);
    remove_->setEnabled(showsTags && selectedRow() >= 0);
    actions_->setEnabled(showsTags);
}

void ZKTEditTags::selectTab(bool info)
{
    // An edit left open would stay behind in the hidden table without reaching the model.
    mainTable_->commitEdit();
    tabs_->setCurrentWidget(info ? infoTable_ : mainTable_);
    refresh();
}

// Shows other files, and selects the same field as before.
void ZKTEditTags::switchFiles(const std::function<void()> &choose)
{
    // The picker already shows the user's new choice at this point. If a name is missing,
    // refresh() puts it back to the files that are still being edited.
    if (!checkNames())
        return refresh();
    const TagTableModel &rows = context_.tags();
    // Copies the name, since choose() replaces what the table shows and a pointer to the old entry
    // could not be used after it.
    const XStr field = rows.entryAt(selectedRow()) ? rows.entryAt(selectedRow())->name : XStr();
    choose();
    // Finds the field by name because its row can differ between files. If the other files don't
    // have it, no row is chosen here.
    if (const int row = rows.findEntry(field); row >= 0)
        mainTable_->setCurrentIndex(rows.index(row, TagTableModel::ValueColumn));
}

int ZKTEditTags::selectedRow() const
{
    // Gives -1 if nothing is selected, which callers must expect.
    return mainTable_->selectedRows().value(0, -1);
}

// Adds an unnamed row and opens its name for editing, or asks for a picture if only artwork is
// edited. If the typed name is taken, fieldExists leads to editExistingField().
void ZKTEditTags::addField()
{
    mainTable_->commitEdit();
    if (context_.albumArtOnly())
        artworkHandler_->addArtwork();
    else
        mainTable_->beginEdit(context_.tags().addNewEntry(), TagTableModel::NameColumn);
}

void ZKTEditTags::editExistingField(const QPersistentModelIndex &added, const QPersistentModelIndex &existing)
{
    // The call was queued, so the phase may have changed or a row may have gone since the signal
    // was sent.
    if (context_.phase() != Phase::Editing || !added.isValid() || !existing.isValid())
        return;
    mainTable_->commitEdit();
    // Removing the added row can move the existing one: with the added field in row 2, row 5
    // becomes row 4. The persistent index follows, so its row must be read after the removal, as
    // below.
    context_.tags().removeNewEntry(added.row());
    mainTable_->beginEdit(existing.row(), existing.column());
}

// Takes the row out of the table, if the model allows it, unlike the Delete key, which only clears
// it.
void ZKTEditTags::removeRow(int row)
{
    mainTable_->commitEdit();
    context_.tags().tryRemoveRow(row);
}

void ZKTEditTags::undoEdit()
{
    // Without anything to undo, the user stays on the current tab.
    if (!context_.canUndo())
        return;
    // Shows the table in which the undone change is visible. It also commits an open edit, so that
    // undo() doesn't run beneath a cell editor.
    selectTab(false);
    if (const int row = context_.undo(); row >= 0)
        mainTable_->setCurrentIndex(context_.tags().index(row, TagTableModel::ValueColumn));
}

void ZKTEditTags::openRow(int row)
{
    if (context_.tags().entryAt(row))
        mainTable_->beginEdit(row, TagTableModel::ValueColumn);
    else
        artworkHandler_->showItemFullSize(row);
}

// Copies the whole value, of which the table may show only a part.
void ZKTEditTags::copyField(int row)
{
    const ZKTEditTagsEntry *const entry = context_.tags().entryAt(row);
    // When the files differ in this field there is no single value to copy, so the clipboard keeps
    // its content.
    if (entry && !entry->hasDifferentValues())
        QApplication::clipboard()->setText(toQ(entry->displayValue()));
}

// As typing does, opens the field and replaces its value.
void ZKTEditTags::pasteIntoField(int row)
{
    mainTable_->beginEdit(row, TagTableModel::ValueColumn);
    // The cell editor does the pasting itself, as if the user had pressed the keys, so its own
    // rules for pasted text apply. It is found through the current cell, which beginEdit() has to
    // set first. If no editor opened, nothing is pasted.
    QKeyEvent press(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
    if (QWidget *const editor = mainTable_->indexWidget(mainTable_->currentIndex()))
        QApplication::sendEvent(editor, &press);
}

void ZKTEditTags::showContextMenu(const QPoint &position)
{
    // The row is -1 if the click hit no row, and then no menu appears.
    const int row = mainTable_->rowsForContextMenu(position).value(0, -1);
    if (row < 0)
        return;
    QMenu *const menu = newContextMenu(this);
    const ZKTEditTagsEntry *const field = context_.tags().entryAt(row);
    menu->addAction(icon(field ? "pencil" : "eye"), field ? "Edit" : "Show", this,
                    [this, row] { openRow(row); });
    if (field) {
        menu->addAction(icon("files"), "Copy", this, [this, row] { copyField(row); })
            ->setEnabled(!field->hasDifferentValues());
        menu->addAction(icon("clipboard"), "Paste", this, [this, row] { pasteIntoField(row); })
            ->setEnabled(clipboardHasText());
    }
    menu->addAction(icon("dash-lg"), "Remove", this, [this, row] { removeRow(row); });
    // popup() returns before the user chooses, which is why the actions above hold a copy of the
    // row.
    menu->popup(mainTable_->viewport()->mapToGlobal(position));
}

void ZKTEditTags::fillActionsMenu(QMenu *menu)
{
    // Commits first, so that the commands work with what the user has just typed.
    mainTable_->commitEdit();
    // clear() deletes the actions of the menu but not its submenus, which are child widgets.
    // Without this line, old ones would pile up with each opening.
    qDeleteAll(menu->findChildren<QMenu *>(Qt::FindDirectChildrenOnly));
    menu->clear();
    artworkHandler_->addCommandsTo(menu);
    if (context_.albumArtOnly())
        return;
    menu->addAction(icon("eraser"), "&Clear Metadata…", this, &ZKTEditTags::askToClearMeta)
        ->setObjectName("clearMeta");
    menu->addAction(icon("trash"), "Remove All &Tags…", this, &ZKTEditTags::askToDeleteAll)
        ->setObjectName("deleteAll");
}

void ZKTEditTags::askToClearMeta()
{
    ask(this, QString("Clear the metadata of %1?").arg(fileCountText(context_.files().size())),
        "Every text field is removed when you apply the changes. Artwork stays.", "Clear",
        [this](bool accepted) {
            // This changes only the edits held by the context. The files are written later, by
            // beginUpdate().
            if (accepted)
                context_.clearMeta();
        });
}

void ZKTEditTags::askToDeleteAll()
{
    ask(this, QString("Remove all tags of %1?").arg(fileCountText(context_.shownCount())),
        "Text, artwork and what other programs have stored there is removed when you apply the changes.",
        "Remove", [this](bool accepted) {
            if (accepted)
                context_.deleteAllTags();
        });
}

// Returns whether all fields have names. Otherwise asks for one, since the value would be lost.
bool ZKTEditTags::checkNames()
{
    // A name that is still being typed counts only after it is committed.
    mainTable_->commitEdit();
    // If the search finds no row, the index is invalid. It is persistent because the message below
    // may be answered after rows have moved or gone, hence the second check there.
    const QPersistentModelIndex unnamed =
        context_.tags().index(context_.tags().findUnnamedValue(), TagTableModel::NameColumn);
    if (!unnamed.isValid())
        return true;
    tell(this, "A field has no name yet.", "Choose its name, or remove the field.", [this, unnamed] {
        if (unnamed.isValid())
            mainTable_->beginEdit(unnamed.row(), unnamed.column());
    });
    return false;
}

// Collects all the questions before asking the first. Nothing is written until every one is
// accepted, and one refusal leaves the edits as they are, without calling `close`.
void ZKTEditTags::askAndUpdate(const std::function<void()> &close)
{
    if (!checkNames())
        return;
    const auto shortened = [this](const XStr &value) {   // it may be a pasted list
        // Line breaks become spaces, and the text is cut to a fixed width, so that a long value
        // can't blow up the question.
        return fontMetrics().elidedText(toQ(value).simplified(), Qt::ElideRight, scaled(300));
    };
    // These usually differ from song to song, so one value for several songs may be a slip made
    // while all files were selected.
    std::vector<std::pair<XStr, const char *>> fields = {
        {L"Title", "title"}, {L"Track", "track number"}, {L"Artist", "artist"}};
    if (context_.hasSeveralFolders())   // the songs are probably of different albums
        fields.insert(fields.end(),
                      {{L"Album", "album"}, {L"Album Artist", "album artist"}, {L"Year", "year"}});
    std::vector<Question> questions;
    for (const auto &[field, name] : fields)
        if (const auto shared = context_.findSharedValue(field)) {
            // If 12 of 12 files are affected this reads "all 12 songs", and for 5 of 12 it reads
            // "5 songs".
            const QString songs = QString("%1%2 songs")
                                      .arg(shared->files == context_.files().size() ? "all " : "")
                                      .arg(shared->files);
            const QString replaced = firstLines(shared->replaced);
            // An empty shared value means that the field is removed, so the question has to say
            // that instead of quoting nothing.
            if (shared->value.IsEmpty())
                questions.push_back({QString("Remove the %1 of %2?").arg(name, songs), replaced, "Remove"});
            else
                questions.push_back(
                    {QString("Give %1 the %2 \"%3\"?").arg(songs, name, shortened(shared->value)),
                     "It replaces:\n" + replaced, "Replace"});
        }
    if (const XStrList years = context_.mistypedYears(); !years.IsEmpty())
        questions.push_back({"The year may be mistyped. Write it anyway?", firstLines(years), "Write"});
    askAll(this, std::move(questions), [this, close] { beginUpdate(close); });
}

void ZKTEditTags::beginUpdate(const std::function<void()> &close)
{
    // Runs after the write, or directly if there was none. It reports first and closes last.
    const auto finish = [this, close](const TagWriteResult &result) {
        const QString changedFiles =
            QString("%1 of %2 were changed.").arg(result.changed).arg(fileCountText(result.files));
        // Holds its own copy of the result, as it may run only after the message about a cancelled
        // update has been closed.
        const auto listFailures = [this, result, changedFiles] {
            if (!result.failures.empty())
                tellList(this,
                         (result.changed > 0 ? changedFiles + ' ' : QString()) +
                             "Some of the files could not be updated:",
                         toQ(result.describeFailures()));
        };
        // After a cancelled update the user first learns how many files were changed, and then
        // sees the failures. Both at once would put one message over the other.
        if (result.wasCancelled && result.files > 0)
            tell(this, changedFiles,
                 "The others still have their old tags. To change them too, choose Apply.", listFailures);
        else
            listFailures();
        // An incomplete update keeps the window open, so that unsaved edits aren't lost. The host
        // is checked again because the panel may have left its window during the write.
        if (result.isComplete() && close && host())
            close();
    };
    // Without edits no file is touched. The empty result takes the same path, so the rule for
    // closing stands in one place.
    if (context_.edited())
        context_.beginUpdate(finish);
    else
        finish({});
}

bool ZKTEditTags::panelIsWorking() const
{
    return context_.phase() == Phase::Writing || context_.phase() == Phase::Working;
}

// Returning true lets the host close now. Returning false keeps the window open, and `close` may
// be called later, once the user has answered.
bool ZKTEditTags::panelShouldClose(const std::function<void()> &close)
{
    if (context_.phase() == Phase::Writing)
        return true;   // the host asks whether to stop
    // Writing was handled above, so this refuses only in the working phase, with no question to
    // the user.
    if (panelIsWorking())
        return false;
    // The question is already open. A further request replaces what happens after the answer
    // instead of asking twice.
    if (closeAfterAnswer_) {
        closeAfterAnswer_ = close;
        return false;
    }
    // Has to come before the check for edits, or a value still being typed would be dropped
    // without a question.
    mainTable_->commitEdit();
    if (!context_.edited())
        return true;
    closeAfterAnswer_ = close;
    // Others may be saved already, if some could not be updated.
    const size_t unsaved = context_.editedCount(), files = context_.files().size();
    const QString detail = unsaved < files
                               ? QString("Not saved yet: %1 of %2.").arg(unsaved).arg(fileCountText(files))
                               : QString();
    askChoice(this, "Save changes?", detail, {"Yes", "No", "Cancel"}, [this](int choice) {
        // Empties the member before acting on the answer, so that after Cancel, or a save that
        // didn't finish, the next request asks again.
        const std::function<void()> close = std::exchange(closeAfterAnswer_, {});
        // With Yes, the window closes only if the update completes. The questions of
        // askAndUpdate() can still stop it.
        if (choice == 0)
            askAndUpdate(close);
        else if (choice == 1)
            close();
    });
    return false;
}

void ZKTEditTags::panelCancel()
{
    // While files are written, Cancel stops the writing and leaves the window open. At other times
    // it is an ordinary close request.
    if (context_.phase() == Phase::Writing)
        context_.cancelUpdate();
    else
        host()->close();
}
