/*
 * Builds Qt's file dialogs, runs them as sheets and hands the chosen paths to a callback. The
 * public functions pick a file mode for makeFileDialog, and runFileDialog reports a list, which
 * withFirstPath reduces to one path where only one is wanted. Steps that follow the choice, such
 * as asking before a file is replaced, are chained inside the callback.
 */
#include "ui/toolkit/file_dialogs.h"

#include "core/files/files.h"
#include "core/files/mount_points.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/toolkit/sheets.h"

#include <QAbstractItemView>
#include <QFileDialog>

// Uses Qt's own dialog, since Qt lets the desktop's dialog select only one folder.
static void allowSeveralFolders(QFileDialog *dialog)
{
    // Has to come first: the views searched for below exist only in Qt's own dialog, under these
    // object names.
    dialog->setOption(QFileDialog::DontUseNativeDialog);
    for (const char *name : {"listView", "treeView"})
        if (auto *const view = dialog->findChild<QAbstractItemView *>(name))
            view->setSelectionMode(QAbstractItemView::ExtendedSelection);
}

static QFileDialog *makeFileDialog(const FileDialogOptions &options, QFileDialog::FileMode mode)
{
    auto *const dialog = new QFileDialog(nullptr, options.title);
    dialog->setFileMode(mode);
    // AnyFile accepts a name that does not exist yet, so it stands for saving here.
    dialog->setAcceptMode(mode == QFileDialog::AnyFile ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    dialog->setOption(QFileDialog::ShowDirsOnly, mode == QFileDialog::Directory);
    dialog->setOption(QFileDialog::HideNameFilterDetails);
    dialog->setDefaultSuffix(options.defaultSuffix);
    dialog->setSupportedSchemes({"file"});
    if (!options.filters.isEmpty())
        dialog->setNameFilters(options.filters);
    // A start that is not a folder counts as a file: "/music/a.wav" opens "/music" and proposes
    // "a.wav".
    const bool startsInFolder = IsFolder(options.start);
    if (const XStr folder = startsInFolder ? options.start : GetParentFolder(options.start);
        !folder.IsEmpty())
        dialog->setDirectoryUrl(urlFromLocation(folder));
    // Only the name is passed, which Qt looks up in the dialog's folder, so the folder must be set
    // before.
    if (!startsInFolder && !options.start.IsEmpty())
        dialog->selectFile(toQ(GetFileName(options.start)));
    return dialog;
}

static void runFileDialog(QFileDialog *dialog, QWidget *parent, std::function<void(XStrList)> done)
{
    // The selection is read from the dialog, which must therefore still exist when the sheet
    // reports its result.
    runSheet(dialog, parent, [dialog, done = std::move(done)](int result) {
        done(result == QDialog::Accepted ? locationsFromUrls(dialog->selectedUrls()) : XStrList());
    });
}

// Adapts a callback for one path to a list; an empty list, as after cancelling, becomes an empty
// path.
static auto withFirstPath(std::function<void(XStr)> done)
{
    return [done = std::move(done)](const XStrList &paths) { done(paths.IsEmpty() ? XStr() : paths[0]); };
}

void chooseFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    runFileDialog(makeFileDialog(options, QFileDialog::ExistingFile), parent, withFirstPath(std::move(done)));
}

void chooseFiles(QWidget *parent, const FileDialogOptions &options, std::function<void(XStrList)> done)
{
    runFileDialog(makeFileDialog(options, QFileDialog::ExistingFiles), parent, std::move(done));
}

void chooseFolder(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    runFileDialog(makeFileDialog(options, QFileDialog::Directory), parent, withFirstPath(std::move(done)));
}

void chooseOutputFolder(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    chooseFolder(parent, options, [done = std::move(done)](const XStr &folder) {
        if (!folder.IsEmpty())
            AcceptWithoutVolume(folder);
        done(folder);
    });
}

void chooseFolders(QWidget *parent, const FileDialogOptions &options, std::function<void(XStrList)> done)
{
    QFileDialog *const dialog = makeFileDialog(options, QFileDialog::Directory);
    allowSeveralFolders(dialog);
    runFileDialog(dialog, parent, std::move(done));
}

// "Backup 28.12.2026" has no extension, but Qt adds its suffix only to names without a dot.
static bool hasExtension(const XStr &path)
{
    // Digits alone are no extension, and neither is a part with a space, as in "1. First song".
    const QString extension = toQ(GetFileExtension(path).Mid(2));
    return std::ranges::any_of(extension, [](QChar c) { return c.isLetter(); }) && !extension.contains(' ');
}

void chooseSaveFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    // The dialog can only have asked about the name that it returned. If "Backup 28.12.2026"
    // becomes "Backup 28.12.2026.wav" here, that is another file, so its replacement needs a
    // question of its own.
    const auto addSuffix = [parent, suffix = options.defaultSuffix,
                            done = std::move(done)](const XStr &path) {
        if (path.IsEmpty() || suffix.isEmpty() || hasExtension(path))
            return done(path);
        const XStr complete = path + L"." + toX(suffix);
        if (!FileExists(complete))
            return done(complete);
        // A refusal looks like a cancelled dialog to the caller.
        ask(parent, QString("Replace \"%1\"?").arg(toQ(GetFileName(complete))), {}, "Replace",
            [done, complete](bool accepted) { done(accepted ? complete : XStr()); });
    };
    runFileDialog(makeFileDialog(options, QFileDialog::AnyFile), parent, withFirstPath(addSuffix));
}
