/*
 * Edits the tag processing options on tabs: the form first, then lists of tags to add, map and
 * delete. The form's values are the single store. A change in a list is packed into its form
 * value, and refresh() unpacks the values into the lists again. Word replacements and conditional
 * rules are edited in sheets behind two buttons of the form, and reach it only when accepted. Tab
 * titles and buttons show how many rules are set.
 */
#include "tagging/conditional_rules.h"
#include "ui/models/text.h"
#include "ui/naming/pattern_controls.h"
#include "ui/pages/special/rule_list.h"
#include "ui/pages/special/special_pages.h"
#include "ui/pages/table_page.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QTabWidget>

namespace
{

using Content = RuleList::Content;

Sheet *fillSheet(Sheet *sheet, QWidget *editor, const QString &help)
{
    sheet->body()->addWidget(editor, 1);
    sheet->body()->addWidget(noteLabel(help));
    sheet->addCancelButton();
    sheet->addAcceptButton();
    sheet->setPreferredSize(560, 420);
    return sheet;
}

// Checks the naming patterns in the rules before closing. Mistakes don't forbid the rules: the
// user can keep them after a question.
class RulesSheet : public Sheet
{
public:
    explicit RulesSheet(const TextEdit *rules) : Sheet("Rule-Based Mapping"), rules_(rules) {}

    // Otherwise, all songs could get the title "[titel]".
    void accept() override
    {
        XStrList mistakes;
        for (const XStr &pattern : PatternsInRules(toX(rules_->text())))
            if (const XStr mistake = toX(describePatternMistake(pattern, "tags")); !mistake.IsEmpty())
                mistakes.Add(mistake);
        if (mistakes.IsEmpty())
            return Sheet::accept();
        // The answer arrives in the callback, so the sheet stays open until then. It calls the
        // base class directly, as the override would ask again.
        ask(this, "Keep these rules?", firstLines(mistakes), "Keep", [this](bool accepted) {
            if (accepted)
                Sheet::accept();
        });
    }

private:
    // Not owned here. The editor sits in the body of this sheet.
    const TextEdit *rules_;
};

// The title may have an older count.
QString withCount(const QString &title, size_t count)
{
    // Cuts at the first " (", so the plain title must not contain one. "Add (2)" with a count of 3
    // becomes "Add (3)", and with 0 just "Add".
    const QString name = title.section(" (", 0, 0);
    return count ? QString("%1 (%2)").arg(name).arg(count) : name;
}

class ZKTDSPPageIDTagProcessing : public TablePage
{
public:
    ZKTDSPPageIDTagProcessing(PageTable table, PageContext context)
        : TablePage(std::move(table), std::move(context))
    {
        // The base class has put the form into the page's layout. It is taken out to become the
        // content of the first tab.
        layout()->removeWidget(form());
        form()->setGroupColumns(2);
        addTab("Manipulate", form());
        auto *const additions =
            new RuleList("additions", "Tags to Add", "Gives every file a tag", {"Tag", Content::TagName},
                         {"Value", Content::Lines}, {{{}, {L"Artist", TagValuePlaceholder}}});
        additions->setDetail("Written as typed. \"Rule-Based Mapping\" can fill in [artist].");
        addList("Add", TagAdditions, additions);
        addList("Map", TagMappings,
                new RuleList("mappings", "Tags to Map", "Copies a tag to another name",
                             {"From", Content::TagName, "[name mapping from]"},
                             {"To", Content::TagName, "[name mapping to]"}, {{}}));
        addList("Delete", TagDeletions,
                new RuleList("deletions", "Tag Deletions", "Removes tags from every file",
                             {"Remove", Content::DeletionKind},
                             {"Tag", Content::TagNameOrArtwork, "[type or select tag element]"},
                             {{"Remove &One Tag", {DeleteOneTag, {}}},
                              {"Remove All &Except", {DeleteOtherTags, {}}},
                              {"Remove &All Tags", {DeleteAllTags, {}}}}));
        tabs_->setObjectName("sections");
        tabs_->setDocumentMode(true);
        tabs_->setMinimumHeight(scaled(300));
        layout()->addWidget(tabs_);
        // Every button other than "words" opens the rules.
        connect(form(), &Form::buttonClicked, this,
                [this](const XStr &id) { id == L"words" ? editWords() : editRules(); });
    }

    bool hasOwnCards() const override { return true; }
    bool validate() override
    {
        // Text in an open cell editor would otherwise be missing. Committing it updates the list,
        // whose changed() writes it to the form before the form is validated.
        for (const auto &[id, list] : lists_)
            list->commitEdit();
        const bool isValid = TablePage::validate();
        if (!isValid)
            tabs_->setCurrentIndex(0);   // shows the invalid field
        return isValid;
    }

private:
    void addTab(const QString &title, QWidget *content)
    {
        auto *const tab = new QWidget;
        columnLayout(tab)->addWidget(content);
        tab->layout()->setContentsMargins(0, scaled(Metrics::gap), 0, 0);
        tabs_->addTab(tab, title);
    }

    // The id is kept as a pointer, so it must outlive the page, as a string constant does. The
    // order of the calls sets both the tabs and lists_, and showCounts() needs them to match.
    void addList(const QString &title, const wchar_t *id, RuleList *list)
    {
        connect(list, &RuleList::changed, this, [=, this] {
            form()->change(id, packRules(list->rules()));
            showCounts();
        });
        lists_.emplace_back(id, list);
        addTab(title, list);
    }

    // Otherwise, rules from an earlier conversion would stay unnoticed behind the first tab and the buttons.
    void showCounts()
    {
        // Tab 0 is the form, so the first list belongs to tab 1.
        for (int tab = 1; const auto &[id, list] : lists_) {
            tabs_->setTabText(tab, withCount(tabs_->tabText(tab), list->rules().size()));
            ++tab;
        }
        const Values &values = form()->values();
        const size_t words = wordsFromLines(values[L"charreplacement"].text()).size();
        // A rule takes two lines, and blank lines don't count. Rounding up includes an unfinished
        // rule: 3 lines give 2 rules.
        const auto lines = toQ(values[L"rulemap"].text()).split('\n', Qt::SkipEmptyParts).size();
        for (const auto &[id, count] : {std::pair(L"words", words), {L"rules", (lines + 1) / 2}}) {
            auto *const button = qobject_cast<QPushButton *>(form()->control(id));
            // The button's text must end in three dots. They are cut off before the count is
            // replaced and added again after it, so "Words (2)..." turns into "Words (3)...". Both
            // ids must belong to push buttons.
            button->setText(withCount(button->text().chopped(3), count) + "...");
        }
    }

    // This list isn't connected to the form, so cancelling the sheet leaves the stored words as
    // they were.
    void editWords()
    {
        auto *const list = new RuleList("words", "Word Replacement", "Replaces a text in all tags",
                                        {"Replace", Content::Text, "[type here]"},
                                        {"With", Content::Text, "[remove]"}, {{}});
        list->setRules(wordsFromLines(form()->values()[L"charreplacement"].text()));
        Sheet *const sheet = fillSheet(
            new Sheet("Word Replacement"), list,
            "[nocase] behind a text finds it in any letter case. [remove] as its replacement deletes it.");
        runSheet(sheet, this, [this, list](int result) {
            // Takes in a cell that is still being edited when the sheet closes. Must come before
            // rules() is read.
            list->commitEdit();
            if (result == 1)
                form()->change(L"charreplacement", linesFromWords(list->rules()));
        });
    }

    void editRules()
    {
        auto *const edit = new TextEdit(toQ(form()->values()[L"rulemap"].text()));
        edit->setObjectName("rules");
        edit->setAccessibleName("Rules");
        edit->setFont(monospacedFont());
        // Tab leaves the editor for the next control instead of inserting a tab character.
        edit->setTabChangesFocus(true);
        edit->setPlaceholderText("IF genre=\nSET genre=Unknown");
        Sheet *const sheet = fillSheet(
            new RulesSheet(edit), edit,
            "Each rule has two lines: IF or IFCONTAINS with a tag and its value, then SET with a tag "
            "and a naming pattern. [anyvalue] stands for every value that is not empty. If the pattern gives "
            "no text, the tag is removed.");
        runSheet(sheet, this, [this, edit](int result) {
            if (result == 1)
                form()->change(L"rulemap", toX(edit->text()));
        });
    }

    // Runs after options are set and after each change of the form, including those that came from
    // a list. setRules() emits nothing, so this doesn't set off another change.
    void refresh() override
    {
        for (const auto &[id, list] : lists_)
            list->setRules(unpackRules(form()->values()[id]));
        showCounts();
    }

    QTabWidget *tabs_ = new QTabWidget;
    // In the order of the tabs, without the form's tab.
    std::vector<std::pair<const wchar_t *, RuleList *>> lists_;
};

}   // namespace

std::unique_ptr<SettingsPage> makeTagRulesPage(PageTable table, PageContext context)
{
    return std::make_unique<ZKTDSPPageIDTagProcessing>(std::move(table), std::move(context));
}
