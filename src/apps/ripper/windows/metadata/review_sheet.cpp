/*
 * Lets the user compare the values of several providers in a table and settle the tags before
 * accepting them. Buttons, clicks and shortcuts all end in calls to the ReviewModel, which holds
 * the metadata; the sheet itself keeps no tags. Text in an open cell editor is not yet in the
 * model, so it is committed before a command changes the tags and before the sheet is accepted.
 */
#include "apps/ripper/windows/metadata/review_sheet.h"

#include "apps/ripper/state/metadata/text_tools.h"
#include "ui/models/text.h"
#include "ui/models/window_state.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QShortcut>

namespace
{

constexpr const char *ShowSortValuesKey = "ReviewMetaShowSortVals";

// Asks for a text and its replacement. Both boxes are public, since askAndReplace() reads them
// when the sheet has finished.
class QXTextMassReplace : public Sheet
{
public:
    QXTextMassReplace() : Sheet("Replace")
    {
        find->setObjectName("find");
        replacement->setObjectName("replacement");
        QFormLayout *const form = formLayout();
        addRow(form, "&Replace", find);
        addRow(form, "&With", replacement);
        body()->addLayout(form);
        body()->addWidget(noteLabel("In every field of every track, whatever the letter case."));
        addCancelButton();
        addAcceptButton("Replace");
        setPreferredSize(420);
    }
    // Without a text to find, the sheet stays open and moves the focus to that box. An empty
    // replacement is accepted.
    void accept() override { find->text().isEmpty() ? find->setFocus() : Sheet::accept(); }

    QLineEdit *const find = new QLineEdit;
    QLineEdit *const replacement = new QLineEdit;
};

}   // namespace

CDRipperReviewMeta::CDRipperReviewMeta(DiscMetadata metadata, std::vector<size_t> tracks,
                                       XStr writeTagElements)
    : Sheet("Review Metadata", Metrics::tableMargin),
      model_(new ReviewModel(std::move(metadata), std::move(tracks), std::move(writeTagElements))),
      table_(new ZKTTableView("review", "Metadata by provider"))
{
    // A view does not own its model, so the sheet becomes the parent and deletes it.
    model_->setParent(this);
    // This must come before makeCommands(), which takes the initial state of the check box from
    // the model.
    model_->setShowSortValues(loadWindowState(ShowSortValuesKey).toBool());
    body()->addLayout(makeCommands());
    auto *const card = new Card(4);
    card->body()->addWidget(table_);
    body()->addWidget(card, 1);
    setUpTable();
    // Without providers, the columns end where the first provider would be, and the hint would
    // describe clicks and shortcuts that do not exist.
    if (model_->columnCount() > ReviewModel::FirstProviderColumn)
        footer()->addLeading(
            noteLabel("Click a provider's value to use it (Ctrl+1, Ctrl+2, …), or its name to use "
                      "all of them (Ctrl+Alt+1, …). Values that differ are red."),
            1);
    addCancelButton();
    addAcceptButton();
    setPreferredSize(1000, 680);
    table_->setFocus();
}

QLayout *CDRipperReviewMeta::makeCommands()
{
    QHBoxLayout *const row = rowLayout();
    const auto addButton = [&](const char *name, const QString &text, std::function<void()> command) {
        QPushButton *const button = pushButton(name, text);
        // Qt makes the push buttons of a dialog auto-default, so Return could press one of these.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, command] {
            // The command would miss text that is still in an editor, and closing that editor
            // later could overwrite the command's result.
            table_->commitEdit();
            command();
        });
        row->addWidget(button);
    };
    const auto addCheck = [&](const char *name, const QString &text, bool checked,
                              std::function<void(bool)> show) {
        auto *const check = new QCheckBox(text);
        check->setObjectName(name);
        check->setChecked(checked);
        // Connected after setChecked(), so that setting the initial state neither changes the
        // model nor saves anything.
        connect(check, &QCheckBox::toggled, this, show);
        row->addWidget(check);
    };
    addButton("smartCapitalize", "&Smart Capitalize", [this] { model_->changeEveryTag(smartCapitalize); });
    addButton("capitalize", "&Capitalize", [this] { model_->changeEveryTag(capitalize); });
    addButton("replace", "&Replace...", [this] { askAndReplace(); });
    row->addStretch();
    addCheck("showTrackArtists", "Show track &artists", model_->showTrackArtists(),
             [this](bool show) { model_->setShowTrackArtists(show); });
    // This choice is kept for the next time the sheet opens, unlike the one for track artists.
    addCheck("showSortValues", "Show s&ort values", model_->showSortValues(), [this](bool show) {
        model_->setShowSortValues(show);
        saveWindowState(ShowSortValuesKey, show);
    });
    return row;
}

void CDRipperReviewMeta::setUpTable()
{
    // The model comes first, because the column modes, the row buttons and the shortcuts below all
    // need its rows and columns.
    table_->setModel(model_);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->setMinimumHeight(8 * scaled(Metrics::rowHeight));
    table_->checkboxColumn = ReviewModel::MainColumn;
    QHeaderView *const header = table_->horizontalHeader();
    header->setSectionResizeMode(QHeaderView::Stretch);
    // These two columns are fixed after all sections were set to stretch, since the general call
    // would undo it. The main column and the providers share the remaining width.
    for (const auto &[column, width] :
         {std::pair{ReviewModel::LabelColumn, 140}, {ReviewModel::ButtonColumn, 76}}) {
        header->setSectionResizeMode(column, QHeaderView::Fixed);
        header->resizeSection(column, scaled(width));
    }
    header->setSectionsClickable(true);
    addRowButtons();

    // Both signals are sent for every column, so the model's slots also receive clicks on columns
    // that belong to no provider.
    connect(header, &QHeaderView::sectionClicked, model_, &ReviewModel::adoptProvider);
    connect(table_, &QTableView::clicked, model_, &ReviewModel::adoptValue);
    // Return opens the next title, since the user may be typing all of them.
    connect(table_->itemDelegate(), &QAbstractItemDelegate::closeEditor, this,
            [this](QWidget *, QAbstractItemDelegate::EndEditHint hint) {
                // Qt's delegate sends this hint for Return. Tab, Escape and a loss of focus send
                // others, and must not open the next title.
                if (hint != QAbstractItemDelegate::SubmitModelCache)
                    return;
                // The chain of titles ends at a row whose main cell cannot be edited.
                const int next = model_->rowOfNextTrack(table_->currentIndex().row());
                if (model_->flags(model_->index(next, ReviewModel::MainColumn)) & Qt::ItemIsEditable)
                    table_->beginEdit(next, ReviewModel::MainColumn);
            });
    // Only whole rows can be selected, so the keyboard shortcuts refer to providers by number.
    for (int column = ReviewModel::FirstProviderColumn, number = 1; column < model_->columnCount();
         ++column, ++number) {
        // The first provider column gets Ctrl+1, the next one Ctrl+2, and so on. The row is looked
        // up when the keys are pressed; without a current cell, the model gets an invalid index.
        new QShortcut(QString("Ctrl+%1").arg(number), table_,
                      [this, column] { model_->adoptValue(table_->currentIndex().siblingAtColumn(column)); });
        new QShortcut(QString("Ctrl+Alt+%1").arg(number), table_,
                      [this, column] { model_->adoptProvider(column); });
    }
}

// The buttons are added only once, since the rows that have one are never hidden.
void CDRipperReviewMeta::addRowButtons()
{
    for (int row = 0; row < model_->rowCount(); ++row) {
        // The index is persistent because the button's handler keeps it: it follows its cell if
        // rows are inserted or removed above, where a plain row number would then point to another
        // field.
        const QPersistentModelIndex cell = model_->index(row, ReviewModel::ButtonColumn);
        const QString title = cell.data(ReviewModel::ButtonRole).toString();
        if (title.isEmpty())
            continue;
        QPushButton *const button = linkButton("toAll", title);
        button->setAutoDefault(false);
        // Several buttons can have the same title, so a screen reader also needs the label of the
        // row to tell them apart.
        button->setAccessibleName(cell.sibling(row, ReviewModel::LabelColumn).data().toString() + " " +
                                  title);
        connect(button, &QPushButton::clicked, this, [this, cell] { model_->pressButton(cell.row()); });
        // The table takes ownership of the button.
        table_->setIndexWidget(cell, button);
    }
}

void CDRipperReviewMeta::askAndReplace()
{
    auto *const sheet = new QXTextMassReplace;
    // The boxes are read even after Cancel, so the sheet must still exist when this handler runs.
    runSheet(sheet, this, [this, sheet](int result) {
        const XStr find = toX(sheet->find->text()), replacement = toX(sheet->replacement->text());
        // The function refers to the two local strings, so changeEveryTag() must not keep it for
        // later use.
        if (result == Accepted)
            model_->changeEveryTag([&](NTag &tag) { batchReplace(tag, find, replacement); });
    });
}

void CDRipperReviewMeta::commitEdit()
{
    table_->commitEdit();
}

void CDRipperReviewMeta::accept()
{
    // The last text typed may still be in its editor, and would be missing from the accepted
    // metadata.
    commitEdit();
    Sheet::accept();
}
