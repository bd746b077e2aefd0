/*
 * Builds a sheet around ExistingFilesModel and decides when the user's choice may be accepted. The
 * model's entriesChanged signal leads to refresh(), which updates the button and completes an
 * acceptance that accept() has requested, once no check is running. Existing files that turn up
 * after opening count as seen when seeingTimer_ has run out. skipAll() takes a shorter way that
 * doesn't wait for this. Both ways call permitReplacing(), which passes the check marks on to the
 * entries.
 */
#include "ui/naming/existing_files_dialog.h"

#include "ui/models/formatters.h"
#include "ui/naming/existing_files_model.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/item_delegate.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QDateTime>
#include <QLocale>
#include <QMenu>

#include <utility>

// state_ must be initialized before model_, which receives it. The model has set its default check
// marks by the time the note is composed, so the counts in the note reflect them. The note is
// composed once and describes the situation at opening; later changes show in the table and on the
// buttons.
ZKTFileAlreadyExistsDialog::ZKTFileAlreadyExistsDialog(std::shared_ptr<ZKTCheckFilenamesState> state)
    : Sheet("Files Already Exist"), state_(std::move(state)), model_(new ExistingFilesModel(state_, this)),
      table_(new ZKTTableView("existingFiles", "Files that already exist"))
{
    table_->setModel(model_);
    table_->checkRows = [this](const QList<int> &rows, bool checked) { model_->checkRows(rows, checked); };
    table_->editEnterToNextRow = true;
    table_->returnOnlyEdits = true;   // it must not overwrite a file whose name can't be edited
    table_->setTextElideMode(Qt::ElideMiddle);
    table_->setStretchColumn(ExistingFilesModel::Destination);
    table_->resizeColumnToContents(ExistingFilesModel::Extension);
    table_->setColumnWidth(ExistingFilesModel::Source, scaled(model_->isConversion() ? 230 : 100));
    table_->setColumnHidden(ExistingFilesModel::Source, !model_->showsSources());
    table_->setColumnWidth(ExistingFilesModel::Status, scaled(140));
    table_->setMinimumSize(scaled(520), scaled(5 * Metrics::rowHeight));

    auto *group = new Group("Some of the output names are taken", 4);
    group->addButton(makeMenuButton());
    group->body()->addWidget(table_);
    body()->addWidget(group, 1);
    const bool hasExistingFiles = !model_->existingFiles().empty();   // otherwise, all are new and numbered
    QString note = hasExistingFiles ? "Checked files are overwritten. " : "";
    note += "Uncheck a file to skip it";
    note += hasExistingFiles && model_->canRename() ? ", or edit a song's name to keep both." : ".";
    if (const size_t count = model_->unlistedCount())
        note += count == 1 ? " 1 other file will be written."
                           : QString(" %1 other files will be written.").arg(count);
    const auto holdsRenamedSong = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.renamedSource.has_value();
    };
    // outdatedCount() leaves out files that may be incomplete. Those have their own sentence
    // below, so no file is counted in both.
    if (const auto count = static_cast<int64_t>(model_->outdatedCount()))
        note += " " + formatCount(count, "file") +
                " marked \"Outdated\" may lack corrected tags or repaired sound" +
                (std::ranges::any_of(state_->entries, holdsRenamedSong) ? ", or hold another song" : "") +
                ", since the originals have changed. The menu above the list can uncheck all others.";
    // An output without an existing file gets the new options anyway, so it is left out of this
    // count.
    const auto hasOtherSettings = [this](const ZKTCheckFileNamesEntry &entry) {
        return entry.hasOtherSettings && state_->alreadyExists.contains(entry.destination);
    };
    if (const auto count = std::ranges::count_if(state_->entries, hasOtherSettings))
        note += " " + formatCount(count, "file") + (count == 1 ? " was" : " were") +
                " converted with other options or effects, and will only get the new ones if checked.";
    const auto isReencoded = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && entry.replacesCopy;
    };
    if (const auto count = std::ranges::count_if(state_->entries, isReencoded))
        note += " " + formatCount(count, "file") +
                " will be encoded instead of copied, because of the other effects.";
    const auto leavesCopy = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && entry.leavesCopy;
    };
    if (const auto count = std::ranges::count_if(state_->entries, leavesCopy))
        note += " Earlier copies stay, so " + formatCount(count, "song") + " will be there twice.";
    const auto hasPlaylist = [](const ZKTCheckFileNamesEntry &entry) { return !entry.batchFiles.IsEmpty(); };
    if (model_->isConversion() && std::ranges::any_of(state_->entries, hasPlaylist))
        note += " The playlist lists unchecked songs, too.";
    if (model_->hasNumberedSongs())
        note += model_->canRename() ? " A new file has a number if another song has its name; to replace "
                                      "that song, remove the number and check the file again."
                                    : " A new image has a number if another one has its name.";
    // makeMenuButton() sets this pointer if there are songs to replace, so the button has to be
    // made before the note.
    if (replaceSongs_)
        note += " The menu above the list does so for all checked songs with the same tags.";
    if (const auto count = static_cast<int64_t>(model_->incompleteCount()))
        note +=
            " " + formatCount(count, "file") +
            " may be incomplete or outdated, since the disk was removed too early or gave errors. The menu "
            "above the list can uncheck the others.";
    const auto mayBeConverted = [](const auto &found) { return found.second.mayBeConverted; };
    if (std::ranges::any_of(state_->existingFiles, mayBeConverted))
        note +=
            " \"Maybe done\" means that a file has changed since the stopped conversion began. If another "
            "conversion did that, effects would now change it twice. \"Check All\" leaves it out.";
    // At most one of these three reasons is given, and source files take precedence, since
    // overwriting them affects the input of the conversion itself.
    if (model_->hasSourceFiles())
        note += " Source files of this conversion are only overwritten when you check them.";
    else if (const auto count = std::ssize(state_->losslessFiles))
        note +=
            " " + formatCount(count, "existing file") +
            " would lose quality, since the new format is not lossless. They are only overwritten when you "
            "check them. To have both, cancel and choose another folder.";
    else if (!model_->isConversion() && model_->hasSkippedFiles())
        note += " Files that may be from another disc, or hold other tracks, are only overwritten when you "
                "check them.";
    if ((state_->mayMeetOtherFiles || !state_->otherDiscs.empty()) && state_->separatingField == L"Disc" &&
        model_->hasSkippedFiles())
        note += " If this is another disc, its songs would join those in the folder: cancel and type its "
                "number in \"Disc\", or add to its name in \"Album\" if it is a single, for example.";
    // If the ripper's cache was lost, it knows nothing about the rip of its files.
    const auto mayBeChanged = [this](const ZKTCheckFileNamesEntry &entry) {
        const XFileName &path = entry.destination;
        return state_->changedFiles.contains(path) ||
               (state_->sameTracks.contains(path) && !state_->ownFiles.contains(path));
    };
    if (const auto count = std::ranges::count_if(state_->entries, mayBeChanged))
        note += " " + formatCount(count, "file") +
                " may have changed after the last rip, perhaps by \"Edit tags\". Overwriting replaces all "
                "tags and covers by those shown in the ripper.";
    body()->addWidget(noteLabel(note));

    QPushButton *skip = pushButton("noToAll", "&No To All");
    skip->setToolTip("Overwrite nothing, and go on with the other files");
    skip->setVisible(hasExistingFiles);   // otherwise, it would write all files, like the other button
    connect(skip, &QPushButton::clicked, this, &ZKTFileAlreadyExistsDialog::skipAll);
    footer()->addLeading(skip);
    addCancelButton();
    acceptButton_ = addAcceptButton();
    setPreferredSize(880, 440);

    constexpr int seeingMs = 500;
    seeingTimer_.setSingleShot(true);
    seeingTimer_.setInterval(seeingMs);
    // Replaces the whole set, so a file that has left the list must be seen again if it comes
    // back.
    connect(&seeingTimer_, &QTimer::timeout, this, [this] { seenFiles_ = model_->existingFiles(); });
    connect(model_, &ExistingFilesModel::entriesChanged, this, &ZKTFileAlreadyExistsDialog::refresh);
    connect(table_, &ZKTTableView::editorChanged, this, &ZKTFileAlreadyExistsDialog::enableAcceptButton);
    // What is listed at opening counts as seen at once, so a first click needs no wait. refresh()
    // uses the accept button and therefore comes after its creation.
    seenFiles_ = model_->existingFiles();
    refresh();
    table_->setFocus();
}

// Runs in the constructor before the accept button exists, so nothing here may call refresh(). The
// commands change the model, and its signal then updates the dialog.
QWidget *ZKTFileAlreadyExistsDialog::makeMenuButton()
{
    auto *menu = new QMenu(this);
    menu->addAction("&Check All", this, [this] { model_->toggleAll(true); });
    menu->addAction("&Uncheck All", this, [this] { model_->toggleAll(false); });
    // Users who look for it in its place must not find a command that renames all files.
    menu->addAction("Uncheck Up-to-Date &Files", this, [this] { model_->uncheckUpToDate(); })
        ->setEnabled(model_->outdatedCount() + model_->incompleteCount() > 0);
    // The commands below change names, so they are left out if no row has a name that can be
    // edited.
    if (!model_->canRename())
        return menuButton("more", "More", menu);
    menu->addSeparator();
    menu->addAction("Append &Date to Names", this, [this] {
        // A name in an open editor is not in the model yet. Committing it first puts the date
        // behind the typed name instead of the old one.
        table_->commitEdit();
        QString now = QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat);
        // Short dates contain slashes in many locales, and a slash separates folders in a path.
        model_->appendToNames(" - " + now.replace('/', '-'));
    });
    // The text stays empty until refresh() fills in the count. Without such songs at opening, the
    // command is missing and the pointer stays null.
    if (model_->replaceableSongCount() > 0)
        replaceSongs_ = menu->addAction("", this, [this] {
            table_->commitEdit();
            model_->replaceOtherSongs();
        });
    return menuButton("more", "More", menu);
}

// The run also adds missing pictures to the folders of skipped songs, and writes their playlist. After a
// stopped run, it adds missing ReplayGain.
bool ZKTFileAlreadyExistsDialog::hasWork() const
{
    // True if a file for the folder is missing on the disk, which gives the run something to write
    // even when the entry itself is skipped.
    const auto lacksPicture = [this](const ZKTCheckFileNamesEntry *entry) {
        return std::ranges::any_of(
            entry->folderFiles, [this](const XStr &path) { return !state_->alreadyExists.contains(path); });
    };
    // One condition is enough. overwriteCount() matters beside numItemsChecked() because a
    // folder's file can be replaced while its songs are skipped, so that no entry is checked.
    return state_->numItemsChecked() > 0 || model_->overwriteCount() > 0 || state_->entries.empty() ||
           model_->writesPlaylist() || state_->completesStoppedRun() ||
           std::ranges::any_of(state_->allEntries(), lacksPicture);
}

// A name that was just typed may be free. If it isn't, the dialog stays open.
void ZKTFileAlreadyExistsDialog::enableAcceptButton()
{
    // While an editor is open, its text is unknown to the model, and hasWork() can't take it into
    // account. The button must stay enabled for it, as accept() is what commits the text. The same
    // holds while a check runs, since its result can check an entry.
    QWidget *const editor = table_->indexWidget(table_->currentIndex());
    acceptButton_->setEnabled(hasWork() || model_->isCheckingFiles() ||
                              (editor && ItemDelegate::isModified(editor)));
}

void ZKTFileAlreadyExistsDialog::skipAll()
{
    table_->commitEdit();
    // Withdraws an earlier accept() that still waits for a check. Otherwise, the signal from
    // uncheckExisting() would make refresh() act on it.
    confirmedCount_.reset();
    model_->uncheckExisting();
    // Reads the check marks, so it has to follow the unchecking.
    model_->permitReplacing();
    // New files, pictures or a playlist can remain to be written, so refusing every overwrite is
    // not the same as canceling.
    if (hasWork())
        return done(Accepted);
    // Entries whose existing file is not known to hold the same tracks suggest another disc, but
    // only if the state allows for one.
    const bool mayLackTracks =
        (state_->mayMeetOtherFiles || !state_->otherDiscs.empty()) &&
        std::ranges::any_of(state_->entries, [this](const ZKTCheckFileNamesEntry &entry) {
            return !state_->sameTracks.contains(entry.destination);
        });
    // If both closed at once, some window managers would give the focus to none of the other windows.
    done(Rejected);
    // Names the field that would have kept the discs apart; if it is neither of these two, the
    // advice is about the names in general.
    const QString advice = state_->separatingField == L"Disc"    ? "type the number of this one in \"Disc\""
                           : state_->separatingField == L"Album" ? "add to the name of this one in \"Album\""
                                                                 : "choose names that contain the album";
    // The message belongs to the parent window, since this dialog has just been closed.
    QDialog *const message =
        mayLackTracks ? openMessage(parentWidget(), "Nothing was ripped.",
                                    "The existing files are kept, but they may hold other songs. If they are "
                                    "from another disc of the album, " +
                                        advice + ", then rip it again.")
                      : openMessage(parentWidget(),
                                    model_->isConversion() ? "There is nothing left to convert."
                                                           : "There is nothing left to rip.",
                                    "The existing files are kept.");
    // In the ripper, it names the disc. The next one may be inserted already.
    message->setWindowTitle(windowTitle());
}

// A file with the name that was just typed may exist too. Then the dialog stays open and shows it.
void ZKTFileAlreadyExistsDialog::accept()
{
    // The commit can start a check of the typed name. The count is taken after it but before the
    // check ends, so refresh() can tell whether the result has unchecked something. Without a
    // running check, refresh() decides at once; otherwise, the model's signal calls it again at
    // the end.
    table_->commitEdit();
    confirmedCount_ = state_->numItemsChecked();
    refresh();
}

void ZKTFileAlreadyExistsDialog::refresh()
{
    const size_t count = model_->overwriteCount();
    acceptButton_->setText(count > 0                ? QString("Overwrite (%1)").arg(count)
                           : model_->isConversion() ? "Convert"
                                                    : "Rip");
    // Renaming or unchecking a song changes how many can be replaced, so count and state are
    // renewed each time.
    if (replaceSongs_) {
        const size_t songs = model_->replaceableSongCount();
        replaceSongs_->setText(QString("&Overwrite Instead of Numbering (%1)").arg(songs));
        replaceSongs_->setEnabled(songs > 0);
    }
    enableAcceptButton();
    // Without a request to accept, this is a plain update, and the time for seeing the list starts
    // anew. During a check, confirmedCount_ is kept, so the next call can complete the request.
    if (!confirmedCount_ || model_->isCheckingFiles())
        return seeingTimer_.start();
    // Clears the request, so one click is good for one attempt. If 5 entries were checked at the
    // click and 4 are left, a typed name turned out to be taken, and the user has to decide again.
    const bool wasUnchecked = state_->numItemsChecked() < *std::exchange(confirmedCount_, {});
    // Comparing the counts is not enough: a check can also reveal an existing file without
    // reducing the number of checked entries. Both sets are sorted by path, as includes()
    // requires.
    if (!hasWork() || wasUnchecked || !std::ranges::includes(seenFiles_, model_->existingFiles())) {
        // The second click of a double click must not accept them either. After a long check, the timer has
        // ended.
        if (!seeingTimer_.isActive())
            seeingTimer_.start();
        return;
    }
    // The last step before closing, so the permissions match the marks that the user has
    // confirmed.
    model_->permitReplacing();
    Sheet::accept();
}
