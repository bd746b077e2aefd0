/*
 * Shows a folder tree with checks beside the files of the chosen folder, and hands the checked
 * ones on to conversion, joining or a list. The session holds the selection, the filter and the
 * profile that the tree, the table and the profile box work with, and its signals update the
 * filter button and the status line. Convert, Join and List run through gather, whose grabber
 * dialog reports to onGathered, which opens the next panel. Dropped folders go through check,
 * which may ask first. On the way back from another panel, panelBeforeBacktraceFrom reads the disk
 * again.
 */
#include "apps/converter/windows/batch/batch_window.h"

#include "apps/converter/windows/batch/file_list_dialog.h"
#include "apps/converter/windows/batch/file_table.h"
#include "apps/converter/windows/batch/filters_dialog.h"
#include "apps/converter/windows/batch/folder_tree_view.h"
#include "apps/converter/windows/batch/grabber_dialog.h"
#include "apps/converter/windows/batch/no_files_message.h"
#include "apps/converter/windows/batch/permissions_panel.h"
#include "apps/converter/windows/batch/profile_box.h"
#include "apps/converter/windows/commands.h"
#include "apps/converter/windows/conversion/context.h"
#include "apps/converter/windows/conversion/join_order_dialog.h"
#include "apps/converter/windows/options/config_window.h"
#include "core/files/files.h"
#include "core/files/packages.h"
#include "engine/module_lookup.h"
#include "ui/models/desktop_services.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/models/window_state.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/help.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QSplitter>

static const char *const SortingKey = "Batch Converter : sorted by";

BatchLocations::BatchLocations(const XStrList &locations)
{
    // What is no folder counts as a file, even if it doesn't exist. IsFolder asks the disk, so
    // this constructor may block on a slow share. Slashes at the end are cut off for the package
    // test, so that "Name.ext/" is judged like "Name.ext".
    for (const XStr &location : locations)
        if (!IsPackage(RemoveTrailingSlashes(location)))
            (IsFolder(location) ? folders : files).Add(location);
}

void ZKTBatchConvertDialog::startIn(ZKTPanelHostBase *host, const XStrList &locations)
{
    PanelPtr panel = std::make_shared<ZKTBatchConvertDialog>(BatchLocations(locations));
    if (QXProbePermissionsView::probeIfNeeded())
        panel = std::make_shared<QXProbePermissionsView>(panel);
    host->setCurrentPanel(panel);
}

// Takes the root panel instead of the current one, so it also finds the batch converter while a
// file list or the filters dialog lies over it. Null for a null host or another kind of root.
ZKTBatchConvertDialog *ZKTBatchConvertDialog::rootOf(const ZKTPanelHostBase *host)
{
    return host ? dynamic_cast<ZKTBatchConvertDialog *>(host->rootPanel().get()) : nullptr;
}

ZKTBatchConvertDialog::ZKTBatchConvertDialog(const BatchLocations &start)
    : folders_(session_), files_(session_)
{
    status_ = new Label({}, Tone::Secondary);
    status_->setObjectName("status");
    status_->setElideMode(Qt::ElideMiddle);
    status_->setContentsMargins(scaled(Metrics::tableMargin), scaled(6), scaled(Metrics::tableMargin),
                                scaled(7));
    QVBoxLayout *const all = columnLayout(this, 0, 0);
    // The two builders set members that the connections below use, such as permissionsButton_ and
    // tree_, so they must run first.
    all->addWidget(makeToolbar());
    all->addWidget(makeLists(), 1);
    all->addWidget(hairline());
    all->addWidget(status_);

    connect(&session_, &BatchSession::filterChanged, this, &ZKTBatchConvertDialog::refreshFilterButton);
    connect(&session_, &BatchSession::selectionChanged, this, &ZKTBatchConvertDialog::refreshStatus);
    connect(&files_, &FolderFilesModel::workingChanged, this, &ZKTBatchConvertDialog::refreshStatus);
    // A change on disk may be a renamed folder. The session follows it to the new name before the
    // tree is refreshed.
    connect(&files_, &FolderFilesModel::changedOnDisk, this, [this] {
        session_.followRenamedFolders();
        folders_.refresh(tree_->chosenFolder());
    });
    connect(&folders_, &FolderTreeModel::accessDenied, permissionsButton_, &QWidget::show);

    // Expanding a root may already meet a folder without access, so accessDenied has to be
    // connected by now.
    for (int root = 0; root < folders_.rowCount(); ++root)
        tree_->expand(folders_.index(root, 0));
    // Folders passed in take the place of the starting profile and the starting folder: they are
    // selected at once, and the tree shows the one that selectFolders returns.
    if (start.folders.IsEmpty()) {
        session_.loadStartingProfile();
        showStartingFolder();
    } else {
        showFolder(session_.selectFolders(start.folders, start.files));
    }
    refreshStatus();
}

QWidget *ZKTBatchConvertDialog::makeToolbar()
{
    auto *const toolbar = new Toolbar;
    const auto add = [&](auto *button, auto command) {
        toolbar->row()->addWidget(button);
        connect(button, &QAbstractButton::clicked, this, command);
        return button;
    };
    add(primaryButton("convert", "&Convert"), [this] {
        gather(Purpose::Convert);
    })->setMinimumWidth(scaled(104));
    add(toolButton("list", "&List", "list-ul"), [this] { gather(Purpose::List); });
    add(toolButton("concatenate", "&Join", "link-45deg"), [this] { gather(Purpose::Join); });
    toolbar->addSeparator();
    filters_ = add(toolButton("filters", "F&ilters", "funnel"), [this] { editFilters(); });
    add(toolButton("reset", "Re&set", "x-square"), [this] { reset(); });
    // F5 also empties the cache, which the refresh after other panels leaves alone, so that its
    // fields are read again.
    add(toolButton("refresh", "&Refresh", "arrow-clockwise"), [this] {
        session_.metaFieldCache()->clear();
        refresh();
    })->setShortcut(Qt::Key_F5);
    toolbar->row()->addStretch();

    profiles_ = new BatchProfileBox(session_);
    Label *const label = buddyLabel("&Profile", profiles_);
    label->setTone(Tone::Secondary);
    toolbar->row()->addWidget(label);
    toolbar->row()->addWidget(profiles_);
    permissionsButton_ = add(iconButton("denied", "Some folders may not be read: what to do", "shield-lock"),
                             [this] { showUserGuide(this, "permissions"); });
    permissionsButton_->setIcon(icon("shield-lock", Tone::Warning));
    // Hidden until a folder turns out to be unreadable, in the tree or while files are gathered.
    permissionsButton_->hide();
    toolbar->row()->addWidget(helpButton(panelHelpURL()));
    return toolbar;
}

QWidget *ZKTBatchConvertDialog::makeLists()
{
    tree_ = new FolderTreeView(folders_);
    connect(tree_, &FolderTreeView::folderChosen, &files_, &FolderFilesModel::setFolder);
    connect(tree_, &FolderTreeView::uncheckAllRequested, this, &ZKTBatchConvertDialog::reset);
    table_ = new FileTable(files_, FileTable::SelectionCommands::CheckAndUncheck, false, "Batch Converter");
    restoreSorting();
    connect(table_, &FileTable::contextMenuOpening, this, &ZKTBatchConvertDialog::addFileCommands);

    auto *const splitter = new QSplitter;
    splitter->setChildrenCollapsible(false);
    splitter->addWidget(tree_);
    splitter->addWidget(table_);
    splitter->setStretchFactor(1, 1);
    splitter->setSizes({scaled(300), scaled(300)});
    rememberPaneSizes(splitter, "Batch Converter : panes");
    return splitter;
}

// The column is stored by its title, not its number, so a changed order of columns does no harm.
// The loop counts down from the last column, and a title that is no longer there ends at
// NameColumn. An order other than "descending" means ascending.
void ZKTBatchConvertDialog::restoreSorting()
{
    const auto nameOf = [table = table_](int column) {
        return table->model()->headerData(column, Qt::Horizontal).toString();
    };
    const QStringList stored = loadWindowState(SortingKey).toStringList();   // the column and the order
    int column = files_.columnCount() - 1;
    while (column > FileListModel::NameColumn && nameOf(column) != stored.value(0))
        --column;
    table_->sortByColumn(column, stored.value(1) == "descending" ? Qt::DescendingOrder : Qt::AscendingOrder);
    // Connected after sortByColumn, so that restoring the order doesn't save it again.
    connect(table_->horizontalHeader(), &QHeaderView::sortIndicatorChanged, table_,
            [nameOf](int section, Qt::SortOrder order) {
                saveWindowState(
                    SortingKey,
                    QStringList{nameOf(section), order == Qt::DescendingOrder ? "descending" : "ascending"});
            });
}

void ZKTBatchConvertDialog::showStartingFolder()
{
    // The fixed folder may lie outside the roots that the tree shows, and then becomes a root
    // itself, so that showFolder can locate it. If it isn't set or can't be located, the tree
    // shows the folder it remembers.
    const XStr fixed = BatchConverterOptions::load().startupFolder;
    if (IsFolder(fixed))
        session_.addRootUnlessShown(normalizeFolderPath(fixed));
    if (fixed.IsEmpty() || !showFolder(normalizeFolderPath(fixed)))
        tree_->showRememberedFolder();
}

bool ZKTBatchConvertDialog::showFolder(const XStr &folder)
{
    const std::optional<BatchSession::Location> location = session_.locate(folder);
    if (location)
        folders_.locate(*location);
    return location.has_value();
}

void ZKTBatchConvertDialog::addFileCommands(QMenu *menu, const QList<int> &rows)
{
    const XStrList files = table_->pathsAt(rows);
    if (files.IsEmpty())
        addCommand(menu, "folder2-open", "Show in File Manager", !files_.folder().IsEmpty(), this,
                   [this] { openDocument(files_.folder()); });
    else
        addRevealCommand(menu, "Show in File Manager", files);
    table_->addEditTagsCommand(menu, files);
    addCommand(menu, "link-45deg", "Join Selected Files", files.Count() > 1, this,
               [this, files] { join(files); });
    table_->addHeaderCommands(menu);
}

void ZKTBatchConvertDialog::refreshFilterButton()
{
    const bool isActive = session_.filter().active();
    filters_->setIcon(isActive ? icon("funnel-fill", Tone::Link) : icon("funnel"));
    filters_->setFont(isActive ? boldFont() : QFont());
    filters_->setToolTip(isActive ? "Some files are left out" : "");
}

void ZKTBatchConvertDialog::refreshStatus()
{
    status_->setText(files_.statusText());
    // An error counts once the search has ended. In the chain below, the first match wins: a
    // folder that is filtered and also has checked subfolders tells of the filters, not of the
    // subfolders.
    const bool isUnreadable = files_.error() && !files_.isWorking();
    table_->setEmptyMessage(
        isUnreadable ? "shield-lock" : "music-note-beamed",
        files_.folder().IsEmpty()
            ? (session_.selection().isEmpty() ? "Check the folders to convert, or drop some here"
                                              : "Choose a folder to see its files, or press Convert")
        : files_.isWorking()            ? "Looking for audio files..."
        : isUnreadable                  ? "This folder can't be read: " + toQ(GetErrnoText(files_.error()))
        : files_.isFiltered()           ? "No audio file in this folder passes the filters"
        : files_.hasCheckedSubfolders() ? "Choose a subfolder to see its files, or press Convert"
                                        : "No audio files in this folder itself");
}

void ZKTBatchConvertDialog::refresh()
{
    refreshFolders();
    files_.refresh();
}

void ZKTBatchConvertDialog::refreshFolders()
{
    session_.refreshOptionsAndMounts();
    session_.followRenamedFolders();
    tree_->refreshOpenFolders();
}

void ZKTBatchConvertDialog::reset()
{
    if (session_.selection().isEmpty())
        return;
    askChoice(this, "Clear All Selections?", {}, {"Yes", "No"}, [this](int choice) {
        if (choice == 0)
            session_.changeSelection([](BatchSelection &selection) { selection = {}; });
    });
}

void ZKTBatchConvertDialog::editFilters()
{
    // With nothing checked, the filters dialog gets the folder on display. The list stays empty if
    // there is none either. The profile is saved in panelBeforeBacktraceFrom, when the dialog
    // returns.
    XStrList folders = session_.selection().topmostCheckedFolders();
    if (folders.IsEmpty() && !files_.folder().IsEmpty())
        folders.Add(files_.folder());
    host()->setCurrentPanel(
        std::make_shared<ZKTBatchConverterFiltersDialog>(session_, folders, shared_from_this()));
}

void ZKTBatchConvertDialog::gather(Purpose purpose)
{
    if (session_.selection().isEmpty())
        return QXNoFilesSelectedMsg::runWithWindow(this);
    // Converting and joining save the profile first, which may ask the user, and start runs after
    // that. So the folders are refreshed as late as possible, right before the grabber looks for
    // files. A mere list needs no saved profile and starts at once.
    const auto start = [this, purpose] {
        refreshFolders();
        host()->setCurrentPanel(std::make_shared<ZKTBatchFileListGrabberDialog>(
            session_, purpose != Purpose::List, shared_from_this(),
            [this, purpose](const GatheredFiles &found, const FileEntries &entries) {
                onGathered(purpose, found, entries);
            }));
    };
    purpose == Purpose::List ? start() : saveProfileAndThen(this, start);
}

// Whether conversions with these settings leave their sources where they are.
static bool keepsSources(const XStr &batchProfile)
{
    // One encoder without a description, without output files or with the deleting effect is
    // enough for false, and missing files are then unchecked without a message. A profile without
    // encoders gives true.
    const ZKTConfig config(batchProfile);
    return std::ranges::all_of(config.activeProfile()->multiEncoders(), [](const ZKTMultiEncEntry &encoder) {
        return encoder.encoderDesc() && encoder.encoderDesc()->outputsFiles &&
               !encoder.hasEffect(Property::DeletesSource);
    });
}

// Ends what gather began: it opens the panel for the purpose, or returns here if there is too
// little to work with, and then reports what was left out.
void ZKTBatchConvertDialog::onGathered(Purpose purpose, const GatheredFiles &found,
                                       const FileEntries &entries)
{
    // The shared pointer keeps this panel alive in the callbacks, which may run after another
    // panel has taken its place.
    const auto self = std::static_pointer_cast<ZKTBatchConvertDialog>(shared_from_this());
    // Otherwise, the last conversion has probably deleted or moved them.
    const bool tellsOfMissingFiles = !found.missingFiles.IsEmpty() && keepsSources(session_.settingsName());
    // The first reason that applies is told. The general message comes last, and not at all if a
    // message further down will name unreadable folders or missing items, so that the user isn't
    // told twice.
    if (found.files.IsEmpty() && entries.empty()) {
        host()->panelBacktraceTo(self);
        if (found.hasFilteredFiles)
            tell(this, "The filters leave out all checked files.", "To change them, choose \"Filters\".");
        else if (!found.hidden.IsEmpty())
            tell(this, "The names of all checked files begin with a dot.",
                 "To convert them, choose \"Show hidden files and folders\" in the options.");
        else if (found.unreadable.IsEmpty() && found.missing.IsEmpty() && !tellsOfMissingFiles)
            tell(this, "No audio files selected for conversion!",
                 "The checked folders contain none. A double tick includes their subfolders, a tick leaves "
                 "them out. To convert the songs of a playlist, drop it on the Music Converter's tile.");
    } else if (purpose == Purpose::List) {
        host()->setCurrentPanel(std::make_shared<ZKTBatchFileListDialog>(entries, self));
    } else if (purpose == Purpose::Convert) {
        // Hidden files that were left out become notes for the pre-convert dialog, since no
        // message here mentions them if other files were found.
        OtherFiles otherFiles = {.playlists = found.playlists};
        for (const XStr &path : found.hidden)
            otherFiles.notes.Add(
                L"'" + path +
                L"' was left out, since its name begins with a dot, and the option \"Show hidden files "
                L"and folders\" is off.");
        QXConvertContext::preConvertFrom(sourcesFromLocations(found.files), host(), self, {},
                                         std::move(otherFiles));
    } else if (found.files.Count() > 1) {
        join(found.files);
    } else {
        host()->panelBacktraceTo(self);
        QXNoFilesSelectedMsg::runWithWindow(this, "More than one file required for joining.");
    }
    if (!found.missingFiles.IsEmpty())
        uncheckMissing(found.missingFiles);   // who deleted them on purpose is told only once
    if (!found.unreadable.IsEmpty())
        permissionsButton_->show();
    // One after the other: of two messages at once, none gets the keys.
    const auto tellOfUnreadable = [self, folders = found.unreadable] {
        if (!folders.IsEmpty())
            tell(self->host(), "Some checked folders could not be read, and are left out.",
                 firstLines(folders));
    };
    const auto tellOfFiles = [self, tellsOfMissingFiles, tellOfUnreadable, files = found.missingFiles] {
        if (!tellsOfMissingFiles)
            return tellOfUnreadable();
        tell(self->host(), "Some checked files no longer exist, and are left out.",
             "If you renamed or moved them, check them again.\n\n" + firstLines(files), tellOfUnreadable);
    };
    // With a missing folder, a missing file and an unreadable folder, tellOfMissing calls
    // tellOfFiles after the answer, which passes tellOfUnreadable on as the last step. A step with
    // nothing to tell is skipped.
    if (found.missing.IsEmpty())
        tellOfFiles();
    else
        tellOfMissing(found.missing, tellOfFiles);
}

// The tree may not show the missing folders, so their checks can be removed here.
void ZKTBatchConvertDialog::tellOfMissing(const XStrList &folders, const std::function<void()> &next)
{
    const auto self = std::static_pointer_cast<ZKTBatchConvertDialog>(shared_from_this());
    askChoice(host(), "Some checked folders are missing, and are left out.", firstLines(folders),
              {"OK", "Uncheck Them", "Cancel"}, [self, folders, next](int choice) {
                  // "Cancel" leaves the panel that onGathered has just opened. The next step runs
                  // after each of the three answers, or else the remaining messages would be lost.
                  if (choice == 1)
                      self->uncheckMissing(folders);
                  else if (choice == 2)
                      self->host()->panelBacktraceTo(self);
                  next();
              });
}

void ZKTBatchConvertDialog::uncheckMissing(const XStrList &paths)
{
    // Has to be asked before the change, which alters the selection that the answer is about.
    const bool keepsStoredSelection = session_.losesStoredSelection();
    session_.changeSelection([&](BatchSelection &selection) {
        for (const XStr &path : paths)
            selection.removeMissing(path);
    });
    profiles_->saveProfile(!keepsStoredSelection);
}

void ZKTBatchConvertDialog::join(const XStrList &files)
{
    host()->setCurrentPanel(std::make_shared<QXConcatenateOrderDialog>(files, shared_from_this()));
}

void ZKTBatchConvertDialog::saveProfile()
{
    profiles_->saveProfile();
}

void ZKTBatchConvertDialog::saveProfileAndThen(QWidget *parent, const std::function<void()> &next)
{
    profiles_->saveProfileAndThen(parent, next);
}

QWidget *ZKTBatchConvertDialog::panelInitialFirstResponder()
{
    return tree_;
}

void ZKTBatchConvertDialog::panelBeforeBacktraceFrom(ZKTPanel *from)
{
    // Of the panels that return here, the filters dialog alone causes a save. Watching is off if
    // panelWillClose has run, so the refresh catches up with changes that went unnoticed
    // meanwhile.
    if (dynamic_cast<ZKTBatchConverterFiltersDialog *>(from))
        saveProfile();
    files_.setWatching(true);
    refresh();
}

bool ZKTBatchConvertDialog::panelShouldClose(const std::function<void()> &close)
{
    // False holds the panel open while the user is asked, and saveProfileAndThen receives close to
    // finish the job later. The answer is kept in a variable, because saving may change what the
    // session would say by the time of the return.
    const bool mustAsk = session_.mustAskBeforeSaving();
    if (mustAsk)
        saveProfileAndThen(this, close);
    return !mustAsk;
}

void ZKTBatchConvertDialog::panelWillClose()
{
    files_.setWatching(false);
    saveProfile();
}

void ZKTBatchConvertDialog::panelConfigure()
{
    runSheet(new ZKTConfigPanel, this, [this](int) { refresh(); });
}

// Decides by the names only, since a slow share would block the window. Songs are accepted, so that panelDrop
// can say what belongs here.
bool ZKTBatchConvertDialog::panelAcceptsDrop(const XStrList &locations) const
{
    return std::ranges::any_of(
        locations, [](const XStr &location) { return !IsPackage(RemoveTrailingSlashes(location)); });
}

void ZKTBatchConvertDialog::panelDrop(const XStrList &locations)
{
    runInBackground(this, [this, locations]() -> std::function<void()> {
        // BatchLocations is built in the capture, so that IsFolder asks the disk in the
        // background, before the inner body runs on the main thread. Files dropped along with a
        // folder are passed on too, while files alone are refused.
        return [this, dropped = BatchLocations(locations)] {
            if (dropped.folders.IsEmpty())
                return QXNoFilesSelectedMsg::runWithWindow(this, "Only folders can be dropped here.");
            check(dropped);
        };
    });
}

// Checks only these, unless others were checked that would have to be found again. A profile also has a
// format and an output folder, which the user may expect for them.
void ZKTBatchConvertDialog::check(const BatchLocations &locations)
{
    // Comes first, so that the profile is saved before startNewSelection can drop the present
    // checks.
    saveProfile();
    const auto select = [this, locations] {
        showFolder(session_.selectFolders(locations.folders, locations.files));
    };
    if (session_.selection().isEmpty())
        return select();
    const bool isInProfile = session_.savesSelection();
    // Checks that neither belong to a profile nor are unsaved can be replaced without a question.
    if (!isInProfile && !session_.hasUnsavedSelection()) {
        session_.startNewSelection();
        return select();
    }
    // The two questions below share this handler, so their buttons must keep the same order: 0
    // adds to the present checks, 1 starts afresh, and 2 selects nothing new.
    const auto onAnswered = [this, select](int choice) {
        if (choice == 2)
            return;
        if (choice == 1)
            session_.startNewSelection();
        select();
    };
    if (isInProfile)
        askChoice(this, "Add these folders to the profile \"" + toQ(session_.profileName()) + "\"?",
                  "Otherwise, they are converted without its format and output folder.",
                  {"Add to Profile", "Without Profile", "Cancel"}, onAnswered);
    else
        askChoice(this, "Keep the folders and files that are checked already?",
                  "They have not been converted yet.", {"Keep Them", "Uncheck Them", "Cancel"}, onAnswered);
}
