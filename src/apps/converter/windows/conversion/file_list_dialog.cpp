/*
 * Collects the user's changes to a conversion's files in a table model and applies them only on
 * OK. OK commits an open editor, applies the model and returns to the owner panel, while Cancel
 * returns there without applying. Changes of the model's data refresh the totals in the footer,
 * and the context menu works on the whole model or on the rows it is given.
 */
#include "apps/converter/windows/conversion/file_list_dialog.h"

#include "apps/converter/windows/check_list_view.h"
#include "apps/converter/windows/commands.h"
#include "ui/models/units.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QDateTime>
#include <QLocale>
#include <QScreen>

// The model is declared before the table in the class and so is constructed first, which matters
// because the table's constructor receives it.
ZKTFileListDialog::ZKTFileListDialog(ConversionSetup &setup, PanelPtr owner)
    : owner_(std::move(owner)), model_(setup),
      table_(new CheckListView("files", "Files to convert", model_,
                               CheckListView::SelectionCommands::ToggleAndCheckOnly)),
      count_(new Label), estimatedTotal_(new Label({}, Tone::Secondary))
{
    table_->editEnterToNextRow = true;
    table_->setTextElideMode(Qt::ElideMiddle);   // destinations often differ only at the end
    setColumnWidths();
    connect(table_, &CheckListView::contextMenuOpening, this, &ZKTFileListDialog::addCommands);
    connect(&model_, &RenameListModel::dataChanged, this, &ZKTFileListDialog::refreshTotals);

    auto *const footer = new Footer(Metrics::tableMargin);
    estimatedTotal_->setElideMode(Qt::ElideRight);
    footer->addLeading(count_);
    footer->addLeading(estimatedTotal_, 1);
    addRejectButton(footer, "cancel", "Cancel", [this] { panelCancel(); });
    addPrimaryButton(footer, "accept", "&OK", [this] {
        // A cell editor that is still open may hold text that the model does not have yet, so it
        // is committed before the model is applied.
        table_->commitEdit();
        model_.apply();
        host()->panelBacktraceTo(owner_);
    });

    QVBoxLayout *const all = columnLayout(this, 0, 0);
    // The hint is about destinations and leaving out files, so it is shown only if the model
    // outputs files.
    if (model_.outputsFiles()) {
        Label *const hint = noteLabel("For this conversion only: uncheck a file to leave it out. "
                                      "Double-click a destination, or press F2, to change it.");
        hint->setContentsMargins(scaled(Metrics::tableMargin), scaled(4), scaled(Metrics::tableMargin),
                                 scaled(Metrics::gap));
        all->addWidget(hint);
    }
    all->addWidget(hairline());
    all->addWidget(table_, 1);
    all->addWidget(footer);
    // The signal connected above tells only of later changes, so the first totals are filled in
    // here.
    refreshTotals();
}

void ZKTFileListDialog::setColumnWidths()
{
    // Takes the wider of a sample value in the normal font and the column title in bold, then adds
    // a margin, so that neither is cut off.
    const auto fit = [this](int column, const QString &longValue) {
        const QString title = model_.headerData(column, Qt::Horizontal, Qt::DisplayRole).toString();
        const int width = std::max(fontMetrics().horizontalAdvance(longValue),
                                   QFontMetrics(boldFont()).horizontalAdvance(title));
        table_->setColumnWidth(column, width + scaled(Metrics::pageMargin));
    };
    // The source column gets at most a quarter of the available screen width. For example, with a
    // scale factor of 1 and 800 pixels available, min(250, 200) gives 200.
    table_->setStretchColumn(RenameListModel::Destination);
    // The destination gets the width that is left, which would be little with a large font on a small screen.
    table_->setColumnWidth(RenameListModel::Source,
                           std::min(scaled(250), screen()->availableGeometry().width() / 4));
    // The widths come from long sample values instead of the listed files, so they need no update
    // when the model changes.
    fit(RenameListModel::Duration, QXStringTools::formatDuration(3'538'000));
    fit(RenameListModel::SourceType, "Apple Lossless");
    fit(RenameListModel::EstimatedSize, QXStringTools::formatFileSize(888'888'888));
}

QWidget *ZKTFileListDialog::panelInitialFirstResponder()
{
    return table_;
}

void ZKTFileListDialog::panelCancel()
{
    host()->panelBacktraceTo(owner_);
}

void ZKTFileListDialog::addCommands(QMenu *menu, const QList<int> &rows)
{
    // The time is read when the command runs, not when the menu opens, and a single call passes
    // the same text for all destinations.
    addCommand(menu, {}, "Append Date and Time to All Destinations", model_.canRenameAll(), this, [this] {
        model_.appendToDestinations(QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    });
    XStrList sources;
    for (const int row : rows)
        sources.Add(model_.sourceAt(row));
    // The plural is used from two rows on. With no rows, the list of sources is empty and the
    // singular text is passed.
    addRevealCommand(
        menu, rows.size() > 1 ? "Reveal Source Files in File Manager" : "Reveal Source File in File Manager",
        sources);
}

void ZKTFileListDialog::refreshTotals()
{
    count_->setText(model_.countText());
    estimatedTotal_->setText(model_.estimatedTotalText());
}
