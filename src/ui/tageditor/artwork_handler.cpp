/*
 * Fills the picture rows of a table with widgets and runs the commands that add, import, export
 * and resize pictures. A picture from a file, the clipboard, a drop, a link, the online search or
 * a scanner gets its type from chooseType and ends in addArtFromData. Work on the shown files goes
 * through the context's workOnShownFiles. Where a second function finishes the work, the two share
 * their results through shared pointers, since the method that started them may have returned by
 * then.
 */
#include "ui/tageditor/artwork_handler.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "ui/artwork/cover_search.h"
#include "ui/artwork/download_sheet.h"
#include "ui/artwork/images.h"
#include "ui/artwork/picture_files.h"
#include "ui/artwork/scan_sheet.h"
#include "ui/artwork/type_chooser.h"
#include "ui/artwork/viewer.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/tageditor/picture_cells.h"
#include "ui/tageditor/state/context.h"
#include "ui/tageditor/state/picture_commands.h"
#include "ui/toolkit/drop_target.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/list_sheet.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"

#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QScrollBar>

#include <utility>

ZKTEditArtworkHandler::ZKTEditArtworkHandler(ZKTEditTagsCtx &context, ZKTTableView *table)
    : QObject(table), context_(context), table_(table)
{
    TagTableModel *const rows = &context.tags();
    connect(rows, &TagTableModel::modelReset, this, [this, rows] { addCells(0, rows->rowCount() - 1); });
    connect(table->verticalScrollBar(), &QScrollBar::valueChanged, this, [this, table, rows] {
        // rowAt gives -1 where no row is. When the rows end above the bottom of the viewport, the
        // last row is taken instead; a -1 for the top is raised to the first picture row in
        // addCells.
        const int last = table->rowAt(table->viewport()->height() - 1);
        addCells(table->rowAt(0), last < 0 ? rows->rowCount() - 1 : last);
    });
    connect(rows, &TagTableModel::rowsInserted, this,
            [this](const QModelIndex &, int first, int last) { addCells(first, last); });
    // Drops are refused while a modal window is open, because taking one opens a chooser for the
    // type.
    new QXDropTarget(
        table->viewport(),
        [](const QMimeData *data) { return !QApplication::activeModalWidget() && hasPictureOrLink(data); },
        [this](const QMimeData *data, const QPoint &) { pasteArtworkFrom(data); });
}

// The search takes seconds, so it begins when the command is shown for the first time. The command is
// disabled until a scanner is found, and is hidden the next time if there is none.
void ZKTEditArtworkHandler::prepareScanCommand()
{
    // scanners_ has three states: no value until the search has ended, which shows the command
    // disabled; an empty list, which hides it; and a filled list, which enables it.
    scanCommand_->setEnabled(scanners_ && !scanners_->empty());
    scanCommand_->setVisible(!scanners_ || !scanners_->empty());
    if (std::exchange(hasSearchedScanners_, true))
        return;
    scannerSearch_.start([this, post = MainThreadPoster(this)] {
        // FindScanners runs in the capture, on the search thread, before the function is posted.
        // What is posted runs on the main thread, so scanners_ and the command are touched there
        // alone.
        post([this, scanners = FindScanners()] {
            scanners_ = scanners;
            if (scanCommand_)   // the menu may be open
                scanCommand_->setEnabled(!scanners.empty());
        });
    });
}

// A file can contain thousands of pictures. Rows far below get their widgets when they are scrolled to.
void ZKTEditArtworkHandler::addCells(int firstRow, int lastRow)
{
    constexpr int maxCells = 50;
    TagTableModel &rows = context_.tags();
    // Rows before rowArtworkBase() are skipped. The limit counts from the first picture row of the
    // range, so a reset of a long list fills its top part and scrolling does the rest.
    const int first = std::max(firstRow, rows.rowArtworkBase());
    for (int row = first; row <= std::min(lastRow, first + maxCells); ++row) {
        // A row that has its thumbnail is done. Scrolling calls this again and again, and
        // replacing widgets would be slow and could delete one in use.
        if (table_->indexWidget(rows.index(row, TagTableModel::NameColumn)))
            continue;
        const QXArtworkElem &picture = *rows.pictureAt(row);
        // A persistent index follows its row when others are inserted or removed above it, so the
        // functions below take the row from it when they run.
        const QPersistentModelIndex cell = rows.index(row, TagTableModel::ValueColumn);
        table_->setIndexWidget(rows.index(row, TagTableModel::NameColumn), new PictureThumbnail(picture));
        if (picture.isDifferentArtworks()) {
            table_->setIndexWidget(cell, differentPicturesNote(picture));
            continue;
        }
        auto *const details = new PictureDetails(picture);
        table_->setIndexWidget(cell, details);
        // The picture is looked up again at each call, since edits can change it. The order
        // matters: a front cover whose type is replaceable gets the first note even if missing
        // covers are added as well.
        const auto showNote = [&rows, cell, details] {
            const QXArtworkElem *const shown = rows.pictureAt(cell.row());
            if (shown && rows.replaceableTypes().Find(shown->artDescription))
                details->setNote("Replaces the files' own picture of this type");
            else if (shown && shown->isFrontCover() && rows.addsMissingCovers())
                details->setNote("For the files that have no front cover");
            else
                details->setNote({});
        };
        showNote();
        // The widget is the context of the connection, which therefore ends with it, so showNote
        // can't reach deleted details.
        connect(&rows, &TagTableModel::edited, details, showNote);
        connect(details, &PictureDetails::typeChosen, this,
                [&rows, cell](const XStr &type) { rows.setPictureType(cell.row(), type); });
        connect(details, &PictureDetails::showRequested, this,
                [this, cell] { showItemFullSize(cell.row()); });
        connect(details, &PictureDetails::saveRequested, this, [this, cell] {
            if (const QXArtworkElem *const shown = context_.tags().pictureAt(cell.row()))
                savePictureAs(table_, *shown, startFolder());
        });
    }
}

void ZKTEditArtworkHandler::addCommandsTo(QMenu *menu)
{
    const auto add = [&](const char *name, const QString &text, const char *iconName, bool enabled,
                         std::function<void()> command) {
        QAction *const action = menu->addAction(icon(iconName), text, this, std::move(command));
        action->setObjectName(name);
        action->setEnabled(enabled);
        return action;
    };
    // The clipboard is read once for the enabled state and again when the command runs, since its
    // content can change in between and the old data would then be gone.
    const auto clipboard = [] { return QApplication::clipboard()->mimeData(); };
    const bool hasPictures = !context_.tags().pictures().empty();
    add("addArt", "&Add Artwork…", "image", true, [this] { addArtwork(); });
    add("pasteArt", "&Paste Artwork", "clipboard", hasPictureOrLink(clipboard()),
        [this, clipboard] { pasteArtworkFrom(clipboard()); });
    add("searchArt", "&Search Artwork Online…", "search", CDRipperChooseAlbumArt::dialogAvailable(),
        [this] { searchArtworkOnline(); });
    // This must be set before prepareScanCommand(), which uses it and replaces the enabled state
    // given here.
    scanCommand_ = add("scanArt", "Sca&n Artwork…", "printer", true, [this] { scanArtwork(); });
    prepareScanCommand();
    menu->addSeparator();
    add("importFolderArt", "&Import Folder.jpg", "box-arrow-in-down", true, [this] { importFolderJPG(); });
    add("exportFolderArt", "&Export Folder.jpg", "box-arrow-up", hasPictures,
        [this] { exportFolderJPG({}); });
    QMenu *const sizes = menu->addMenu(icon("arrows-angle-contract"), "Resi&ze Artwork");
    sizes->setEnabled(hasPictures);
    addResizeCommandsTo(sizes);
    menu->addSeparator();
    add("clearArt", "&Remove All Artwork", "trash", hasPictures, [this] { context_.tags().clearPictures(); });
}

void ZKTEditArtworkHandler::addResizeCommandsTo(QMenu *menu)
{
    // Each command sets one limit and passes 0 for the other: "500 x 500" passes 500 and 0, "300
    // KB" passes 0 and 300.
    const auto add = [&](const QString &text, int pixels, int kilobytes) {
        menu->addAction(text, this, [=, this] { resizeArtToFitInPixels(pixels, kilobytes); })
            ->setObjectName(text);
    };
    for (const int pixels : {300, 500, 600, 800, 1000, 1500})
        add(QString("%1 x %1").arg(pixels), pixels, 0);
    menu->addSeparator();
    for (const int kilobytes : {100, 200, 300, 500, 1000})
        add(QString("%1 KB").arg(kilobytes), 0, kilobytes);
}

XStr ZKTEditArtworkHandler::startFolder() const
{
    return GetParentFolder(context_.firstShownFile().url);
}

void ZKTEditArtworkHandler::showItemFullSize(int row)
{
    if (const QXArtworkElem *const picture = context_.tags().pictureAt(row); picture && picture->hasContent())
        ZKTShowArtwork::show(*picture, table_);
}

void ZKTEditArtworkHandler::addArtFromData(XMem bytes, const XStr &type)
{
    table_->commitEdit();
    // The work function fills this and add reads it afterwards. It stays empty when pictureForTag
    // returns nothing, and then an error is shown and no row is added.
    const auto picture = std::make_shared<std::optional<XMem>>();
    const auto add = [this, picture, type](bool) {
        if (!*picture)
            return showImageLoadError(table_);
        context_.tags().addPicture({type, {}, std::move(**picture)});
        table_->selectRows({context_.tags().rowCount() - 1});
        table_->scrollToBottom();
    };
    // Meanwhile no other files can be shown, which would get the picture.
    context_.workOnShownFiles(
        [picture, bytes = std::move(bytes)](EditStates) {
            *picture = pictureForTag(bytes);
            return false;
        },
        add);
}

void ZKTEditArtworkHandler::chooseType(std::function<void(const XStr &type)> chosen)
{
    const TagTableModel &rows = context_.tags();
    pickAlbumArtType(table_, rows.pictures(), rows.replaceableTypes(), std::move(chosen));
}

void ZKTEditArtworkHandler::addWithChosenType(XMem bytes)
{
    chooseType([this, bytes = std::move(bytes)](const XStr &type) { addArtFromData(bytes, type); });
}

void ZKTEditArtworkHandler::addArtwork()
{
    chooseType([this](const XStr &type) {
        choosePictureFile(table_, startFolder(),
                          [this, type](XMem bytes) { addArtFromData(std::move(bytes), type); });
    });
}

void ZKTEditArtworkHandler::pasteArtworkFrom(const QMimeData *data)
{
    // Picture data is preferred to a link, which saves a download when both are present. For a
    // link the download starts after the type is chosen; with neither, nothing happens.
    if (XMem bytes = kl_albumArtGetData(data); !bytes.empty())
        return addWithChosenType(std::move(bytes));
    if (const XStr link = kl_albumArtGetWebLink(data); !link.IsEmpty())
        chooseType([this, link](const XStr &type) {
            downloadPicture(table_, link,
                            [this, type](XMem bytes) { addArtFromData(std::move(bytes), type); });
        });
}

void ZKTEditArtworkHandler::searchArtworkOnline()
{
    std::vector<CDRipperChooseAlbumArtData> existing;
    // Pictures without content are left out. A type "Front" is labelled "Existing Front", and an
    // empty one "Existing" after trimming.
    for (const QXArtworkElem &picture : context_.tags().pictures())
        if (picture.hasContent())
            existing.push_back({picture.content(), ("Existing " + toQ(picture.artDescription)).trimmed()});
    auto *const search = new CDRipperChooseAlbumArt;
    search->setSearchTag(context_.firstShownFile().metadata);
    search->setForcedItems(std::move(existing));
    search->beginWithCompletionHandler(table_, [this, search](int result) {
        if (result == 1 && search->selected())
            addWithChosenType(search->selected()->data);
    });
}

void ZKTEditArtworkHandler::scanArtwork()
{
    // This needs a finished search that found a scanner, which is also the condition for enabling
    // the command.
    auto *const sheet = new QXScanPictureDialog2(*scanners_);
    runSheet(sheet, table_, [this, sheet](int result) {
        if (result == 1)
            addWithChosenType(sheet->currentImageData());
    });
}

void ZKTEditArtworkHandler::importFolderJPG()
{
    const auto failures = std::make_shared<XStrList>(), missing = std::make_shared<XStrList>();
    const auto read = [failures, missing](const XStr &path) -> std::optional<XMem> {
        if (!FileExists(path)) {
            missing->Append({GetParentFolder(path).c_str()}, false);
            return std::nullopt;
        }
        // This reason stands unless readPictureFile writes its own, for example when the file
        // could be read but pictureForTag returned nothing.
        XStr reason = L"This is no picture that can be read.";
        std::optional<XMem> picture = readPictureFile(path, &reason);
        if (picture)
            picture = pictureForTag(std::move(*picture));
        if (!picture)
            failures->Add(path + L": " + reason);
        return picture;
    };
    context_.workOnShownFiles(
        [read](EditStates files) { return importFolderPictures(files, read); },
        [this, failures, missing](bool isFound) {
            // One message is shown at most. Failures come first, then the case that nothing was
            // found, which takes the place of the list of folders.
            if (!failures->IsEmpty())
                tellList(table_, "Some of the pictures could not be read:", toQ(failures->Join(L"\n")));
            else if (!isFound)
                tell(table_, "No matching artwork files found.");
            else if (!missing->IsEmpty())
                tellList(table_, "These folders have no Folder.jpg:", toQ(missing->Join(L"\n")));
        });
}

// If a pass lists pictures in others, the user is asked about them. On agreement the method calls
// itself with the replaceable files of that result and starts with a new FolderPictureExport, so
// earlier failures aren't listed again.
void ZKTEditArtworkHandler::exportFolderJPG(const ReplaceableFiles &replaceable)
{
    const auto result = std::make_shared<FolderPictureExport>();
    const auto finish = [this, result](bool) {
        if (!result->failures.IsEmpty())
            tellList(table_, "Some of the pictures could not be saved:", toQ(result->failures.Join(L"\n")));
        if (!result->others.IsEmpty())
            askAboutList(table_, "Replace these pictures?", toQ(result->others.Join(L"\n")), "Replace",
                         [this, result] { exportFolderJPG(result->replaceable); });
    };
    context_.workOnShownFiles(
        [result, replaceable](EditStates files) {
            *result = exportFolderPictures(files, replaceable);
            return false;
        },
        finish);
}

void ZKTEditArtworkHandler::resizeArtToFitInPixels(int pixels, int kilobytes)
{
    // No finishing function is given, and the two numbers are copied because this call may return
    // before the work runs.
    context_.workOnShownFiles([=](EditStates files) { return resizePictures(files, pixels, kilobytes); });
}
