/*
 * Edits a string of character pairs, each a character followed by its substitute, as a table with
 * two columns. The constructor fills the model from the settings, importReplacement and addPair
 * change it, and accept ends an open edit, checks the rows with validate and stores them together
 * with the ASCII option. While the dialog is open, the model is the only place that holds the
 * pairs. The two static functions differ just in the flag that picks the names of the settings.
 */
#include "ui/naming/replacement_dialog.h"

#include "naming/file_naming.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/row_buttons.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QMenu>
#include <QStandardItemModel>

// Replaces the characters that Windows doesn't allow in file names, for disks that it has to read too.
static constexpr std::wstring_view WindowsReplacement = L"\"'>\u00BB<\u00AB?\u00BF:;\\-/-*-|-";

namespace
{

// Shows a character in a large font, since punctuation marks are hard to tell apart. Characters outside ASCII
// also get their code, since the font may lack them.
class CharacterCell : public QStandardItem
{
public:
    explicit CharacterCell(std::wstring_view character = {}) : QStandardItem(toQ(character))
    {
        setFont(titleFont());
    }

    QVariant data(int role) const override
    {
        if (role != DetailRole)
            return QStandardItem::data(role);
        const XStr character = toX(text());
        // A space fails this test too and so gets its code, U+0020, because it would be invisible
        // in the table.
        if (character.IsEmpty() || (character[0] > L' ' && character[0] <= L'~'))
            return {};
        return QString::asprintf("U+%04X", static_cast<unsigned>(character[0]));
    }
};

}   // namespace

// `saved` may be an empty function, and calling that would throw, hence the test in the callback.
static void run(bool forRipper, QWidget *parent, std::function<void()> saved)
{
    runSheet(new QXOptionsFileName(forRipper), parent, [saved](int result) {
        if (result == QDialog::Accepted && saved)
            saved();
    });
}

void QXOptionsFileName::runForZKT(QWidget *parent, std::function<void()> saved)
{
    run(false, parent, std::move(saved));
}

void QXOptionsFileName::runForRipper(QWidget *parent, std::function<void()> saved)
{
    run(true, parent, std::move(saved));
}

// Both names point to string literals, so the plain pointers stay valid as long as the dialog
// exists.
QXOptionsFileName::QXOptionsFileName(bool forRipper)
    : Sheet("Restricted Characters"),
      pairsName_(forRipper ? L"CDRipperFileNameChrReplace" : L"zKTFileNameChrReplace"),
      asciiName_(forRipper ? L"CDRipperFileNameANSIFilenameOnly" : L"zKTFileNameANSIFilenameOnly"),
      model_(new QStandardItemModel(0, 2, this)),
      table_(new ZKTTableView("replacements", "Replaced characters")),
      asciiOnly_(checkBox("asciiOnly", "Use only &ASCII characters in file names"))
{
    model_->setHorizontalHeaderLabels({"Replace", "With"});
    importReplacement(XRegistry::GetString(pairsName_));
    asciiOnly_->setChecked(XRegistry::GetDWORD(asciiName_) != 0);

    QVBoxLayout *table = columnLayout();
    table->addWidget(makeTableGroup(), 1);
    table->addWidget(noteLabel("A character that is replaced with * is left out."));
    body()->addLayout(table, 1);
    body()->addWidget(asciiOnly_);
    body()->addWidget(noteLabel(
        forRipper
            ? "All profiles use these names, so albums that were ripped under other names are there twice "
              "if their discs are ripped again."
            : "All profiles use these names, so songs that were converted under other names are converted "
              "again. \"Preserve Source Path\" keeps the names of the sources."));
    footer()->addLeading(helpButton("naming"));
    addCancelButton();
    addAcceptButton();
    setPreferredSize(440, 520);
    table_->setFocus();
}

QWidget *QXOptionsFileName::makeTableGroup()
{
    table_->setModel(model_);
    table_->setColumnWidth(0, scaled(140));
    table_->setStretchColumn(1);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->setMinimumHeight(scaled(5 * Metrics::rowHeight));
    table_->setEmptyMessage("type", "Without pairs the default ones are used");

    auto *menu = new QMenu(this);
    // The list of presets is gone by the time an action is triggered, so the lambda keeps its own
    // copy of `pairs`.
    for (const auto &[title, pairs] : {std::pair("Restore &Defaults", ZKTFileNaming::defaultReplacement),
                                       std::pair("Defaults for &Windows Disks", WindowsReplacement)})
        menu->addAction(title, this, [this, pairs = pairs] {
            // An open editor belongs to a row that importReplacement is about to remove, so it has
            // to be closed first.
            table_->commitEdit();
            importReplacement(pairs);
            asciiOnly_->setChecked(false);
        });

    auto *group = new Group("Characters Replaced in File Names", 4);
    addRowButtons(*group, *table_,
                  {"Add a character", "Remove the character", [this] { addPair(); },
                   [this] { removeSelectedRows(*table_); }});
    group->addButton(menuButton("presets", "Presets", menu));
    group->body()->addWidget(table_);
    return group;
}

// Replaces the whole table. Empty input stands for the default pairs, so a table that is saved
// without pairs shows the defaults when the dialog is opened again.
void QXOptionsFileName::importReplacement(std::wstring_view pairs)
{
    if (pairs.empty())
        pairs = ZKTFileNaming::defaultReplacement;
    model_->setRowCount(0);
    for (size_t i = 0; i + 1 < pairs.size(); i += 2)
        model_->appendRow({new CharacterCell(pairs.substr(i, 1)), new CharacterCell(pairs.substr(i + 1, 1))});
}

std::wstring QXOptionsFileName::readReplacement() const
{
    std::wstring pairs;
    for (int row = 0; row < model_->rowCount(); ++row) {
        const XStr from = toX(model_->item(row, 0)->text()), to = toX(model_->item(row, 1)->text());
        // A row with an empty field must be skipped entirely. Half a pair would shift all the
        // following characters, so that substitutes would be read as characters to replace.
        if (!from.IsEmpty() && !to.IsEmpty())
            pairs += {from[0], to[0]};
    }
    return pairs;
}

// Commits first, so that text being typed in another row is kept. If the new row stays empty,
// validate accepts it and readReplacement skips it.
void QXOptionsFileName::addPair()
{
    table_->commitEdit();
    model_->appendRow({new CharacterCell, new CharacterCell});
    table_->beginEdit(model_->rowCount() - 1, 0);
}

// A pair consists of two characters, and "/" separates folders.
bool QXOptionsFileName::validate()
{
    for (int row = 0; row < model_->rowCount(); ++row) {
        const XStr from = toX(model_->item(row, 0)->text()), to = toX(model_->item(row, 1)->text());
        // Both fields must have the same length, 0 or 1. "?" with "-" and two empty fields pass;
        // "?" with an empty field fails, and so does "ab" with "cd".
        const bool isOneEach = from.Length() <= 1 && to.Length() == from.Length();
        // Only the substitute is tested for "/". As a character to replace it is fine, and the
        // table for Windows does so.
        if (isOneEach && to != L"/")
            continue;
        // The editor opens in the field to correct: if the first one holds exactly one character,
        // the second is at fault, otherwise the first. Only the first bad row is reported.
        tell(this,
             isOneEach ? "'/' can't be used in a file name."
                       : "'" + toQ(from) + "' can't be replaced with '" + toQ(to) + "'.",
             isOneEach ? QString() : "Each field holds one character.",
             [this, row, column = from.Length() == 1 ? 1 : 0] { table_->beginEdit(row, column); });
        return false;
    }
    return true;
}

void QXOptionsFileName::accept()
{
    // Text in an open editor isn't in the model yet, so without this validate and readReplacement
    // would miss it.
    table_->commitEdit();
    if (!validate())
        return;
    // Both settings go through one commit. If it fails, the dialog stays open and keeps the user's
    // input.
    XRegistryTransaction transaction;
    transaction.SetDWORD(asciiOnly_->isChecked(), asciiName_);
    transaction.SetString(readReplacement(), pairsName_);
    if (transaction.Commit())
        Sheet::accept();
    else
        tell(this, "The settings could not be saved.");
}
