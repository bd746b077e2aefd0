/*
 * Shows the files gathered for a conversion in a table where they can be unchecked, with a footer
 * that starts the conversion. The model is built on the batch window's session, and each change of
 * its data makes refreshStatus total the checked files again. Convert collects the checked rows,
 * lets the batch window save its profile, and only then passes the sources on. OK merely goes back
 * to the batch window, which owner_ keeps alive together with the session.
 */
#include "apps/converter/windows/batch/file_list_dialog.h"

#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/batch/file_table.h"
#include "apps/converter/windows/commands.h"
#include "apps/converter/windows/conversion/context.h"
#include "ui/models/units.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QShortcut>

ZKTBatchFileListDialog::ZKTBatchFileListDialog(FileEntries files,
                                               std::shared_ptr<ZKTBatchConvertDialog> owner)
    : owner_(std::move(owner)), model_(owner_->session()),
      table_(new FileTable(model_, FileTable::SelectionCommands::ToggleAndCheckOnly, true,
                           "Batch Converter File List")),
      status_(new Label({}, Tone::Secondary))
{
    // The files go in before dataChanged is connected, because refreshStatus uses convert_, which
    // has no value until the footer is built. That is why the constructor calls refreshStatus
    // itself at the end.
    model_.setFiles(std::move(files));
    connect(&model_, &FileListModel::dataChanged, this, &ZKTBatchFileListDialog::refreshStatus);
    connect(table_, &FileTable::contextMenuOpening, this, [this](QMenu *menu, const QList<int> &rows) {
        const XStrList files = table_->pathsAt(rows);
        addRevealCommand(menu, "Reveal in File Manager", files);
        table_->addEditTagsCommand(menu, files);
        table_->addHeaderCommands(menu);
    });

    new QShortcut(QKeySequence::Refresh, this, &model_, &FileListModel::refreshFiles);

    auto *const footer = new Footer(Metrics::tableMargin);
    status_->setObjectName("status");
    status_->setElideMode(Qt::ElideRight);
    footer->addLeading(status_, 1);
    addRejectButton(footer, "back", "&OK", [this] { panelCancel(); });
    convert_ = addPrimaryButton(footer, "convert", "&Convert", [this] { convert(); });

    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addWidget(hairline());
    all->addWidget(table_, 1);
    all->addWidget(footer);
    refreshStatus();
}

void ZKTBatchFileListDialog::refreshStatus()
{
    const FileListModel::Totals checked = model_.totals(true);
    status_->setText(QString("Converting %1 Files, Source Size: %2, Length: %3")
                         .arg(QString::number(checked.count), QXStringTools::formatFileSize(checked.bytes),
                              QXStringTools::formatDurationLong(checked.lengthMs)));
    // With no file checked the button is disabled, so it cannot start an empty conversion.
    convert_->setEnabled(checked.count > 0);
}

void ZKTBatchFileListDialog::convert()
{
    std::vector<QXConvertSource> sources;
    for (int row = 0; row < model_.rowCount(); ++row)
        if (model_.isChecked(row))
            sources.push_back(QXConvertSource::withURL(model_.pathAt(row)));
    // Saving may ask the user first, so the callback owns the list of sources and does not depend
    // on this method's local variables.
    owner_->saveProfileAndThen(this, [this, sources = std::move(sources)] {
        QXConvertContext::preConvertFrom(sources, host(), shared_from_this());
    });
}

QWidget *ZKTBatchFileListDialog::panelInitialFirstResponder()
{
    return table_;
}

void ZKTBatchFileListDialog::panelWillClose()
{
    owner_->saveProfile();
}

void ZKTBatchFileListDialog::panelCancel()
{
    host()->panelBacktraceTo(owner_);
}
