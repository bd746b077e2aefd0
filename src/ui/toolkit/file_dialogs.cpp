#include "ui/toolkit/file_dialogs.h"

#include "core/files/files.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/toolkit/sheets.h"

#include <QFileDialog>

static void runFileDialog(QWidget *parent, const FileDialogOptions &options, QFileDialog::FileMode mode,
                          std::function<void(XStrList)> done)
{
    auto *const dialog = new QFileDialog(nullptr, options.title);
    dialog->setFileMode(mode);
    dialog->setAcceptMode(mode == QFileDialog::AnyFile ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    dialog->setOption(QFileDialog::ShowDirsOnly, mode == QFileDialog::Directory);
    dialog->setDefaultSuffix(options.defaultSuffix);
    dialog->setSupportedSchemes({"file"});
    if (!options.filters.isEmpty())
        dialog->setNameFilters(options.filters);
    const bool startsInFolder = IsFolder(options.start);
    if (const XStr folder = startsInFolder ? options.start : GetParentFolder(options.start);
        !folder.IsEmpty())
        dialog->setDirectoryUrl(urlFromLocation(folder));
    if (!startsInFolder && !options.start.IsEmpty())
        dialog->selectFile(toQ(GetFileName(options.start)));
    runSheet(dialog, parent, [dialog, done = std::move(done)](int result) {
        done(result == QDialog::Accepted ? locationsFromUrls(dialog->selectedUrls()) : XStrList());
    });
}

static auto firstOnly(std::function<void(XStr)> done)
{
    return [done = std::move(done)](const XStrList &paths) { done(paths.IsEmpty() ? XStr() : paths[0]); };
}

void chooseFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    runFileDialog(parent, options, QFileDialog::ExistingFile, firstOnly(std::move(done)));
}

void chooseFiles(QWidget *parent, const FileDialogOptions &options, std::function<void(XStrList)> done)
{
    runFileDialog(parent, options, QFileDialog::ExistingFiles, std::move(done));
}

void chooseFolder(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    runFileDialog(parent, options, QFileDialog::Directory, firstOnly(std::move(done)));
}

void chooseSaveFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done)
{
    runFileDialog(parent, options, QFileDialog::AnyFile, firstOnly(std::move(done)));
}
