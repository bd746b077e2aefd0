/*
 * Builds the window that edits the metadata options of one profile, with a page for each group of
 * options. The values of a page live in its form: the pair lists, the check boxes and the
 * separator sheet read their start text from there and write it back with change(), so the page
 * commits them like any other option. The online page also carries a settings panel that validates
 * and commits its own values.
 */
#include "apps/ripper/windows/options/metadata_options.h"

#include "apps/ripper/windows/options/page.h"
#include "apps/ripper/windows/options/pair_list.h"
#include "cdrip/encoding/tag_elements.h"
#include "metadata/rules.h"
#include "ui/models/text.h"
#include "ui/panels/internet_settings.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QGridLayout>

namespace
{

// Lines are separated by CR LF in the stored text.
void editSeparators(Form *form)
{
    // The editor works with bare line feeds: the stored "a\r\nb" is shown as "a\nb", and the
    // callback of the sheet turns it back before storing.
    const auto shown = [](const XStr &stored) { return toQ(stored).replace("\r\n", "\n"); };
    auto *const sheet = new Sheet("Artist Separators");
    auto *const edit = new TextEdit(shown(form->values()[L"GlossorbMultiArtists"].text()));
    edit->setObjectName("separators");
    edit->setAccessibleName("Separators");
    edit->setTabChangesFocus(true);
    // Blanks are part of a separator, so " & " and "&" differ and must look different.
    QTextOption visibleBlanks;
    visibleBlanks.setFlags(QTextOption::ShowTabsAndSpaces);
    edit->document()->setDefaultTextOption(visibleBlanks);
    QPushButton *const reset = pushButton("reset", "&Reset");
    // Changes only the text in the editor. The form keeps its old value until the sheet is
    // accepted.
    QObject::connect(reset, &QPushButton::clicked, edit,
                     [=] { edit->setPlainText(shown(DefaultMultiArtistSeparators)); });
    sheet->body()->addWidget(
        noteLabel("What stands between the names of several artists: one on each line, with its blanks."));
    sheet->body()->addWidget(edit, 1);
    sheet->footer()->addLeading(reset);
    sheet->addCancelButton();
    sheet->addAcceptButton();
    sheet->setPreferredSize(420, 380);
    runSheet(sheet, form, [form, edit](int result) {
        if (result == QDialog::Accepted)
            form->change(L"GlossorbMultiArtists", toX(edit->text().replace("\n", "\r\n")));
    });
}

// Keeps an editor for pairs in step with one option: parse reads the stored text once, and each
// change joins the whole list again. The id is kept as a bare pointer, so it must outlive the
// page, as a literal does.
void addPairList(OptionsPage *page, const wchar_t *id, const PairList::Texts &texts,
                 TextPairs (*parse)(const XStr &), XStr (*join)(const TextPairs &))
{
    auto *const list = new PairList(texts, parse(page->form().values()[id].text()));
    QObject::connect(list, &PairList::changed, page, [=] { page->form().change(id, join(list->pairs())); });
    page->addWidget(list, 1);
}

OptionsPage *makeGlossorbPage(const OptionsTarget &target)
{
    auto *const page = new OptionsPage(glossorbOptions(), target);
    addPairList(page, L"GlossorbChrReplacement",
                {"Replace List", "Replace", "With",
                 "Add [nocase] to find any letter case; replace with [remove] to delete."},
                parseReplacements, joinReplacements);
    QObject::connect(&page->form(), &Form::buttonClicked, page, [page] { editSeparators(&page->form()); });
    return page;
}

OptionsPage *makeCustomTagsPage(const OptionsTarget &target)
{
    auto *const page = new OptionsPage(customTagOptions(), target);
    // The form is hidden but still needed: it holds the value that the list changes and that is
    // committed.
    page->form().hide();
    addPairList(page, L"CustomTags",
                {"Custom Tags", "Name", "Value", "Fields that every track gets with its metadata.",
                 toQ(NewCustomTagName)},
                parseCustomTags, joinCustomTags);
    return page;
}

XStrList namesOf(const auto &items)
{
    XStrList names;
    for (const auto &item : items)
        names.Add(item.Name);
    return names;
}

// A check box for each item of "WriteTagElements".
class TagElementsPage : public OptionsPage
{
public:
    explicit TagElementsPage(const OptionsTarget &target) : OptionsPage(tagElementOptions(), target)
    {
        addGroup("Elements to Write", namesOf(RipTagElements), 4);
        addGroup("Format", namesOf(RipTagOptions), 2);
    }
    bool writesTags() const { return form().values()[L"DisableTagWriting"].isOn(); }

private:
    void addGroup(const QString &heading, const XStrList &items, size_t columns)
    {
        const XStrList checked(form().values()[L"WriteTagElements"].text(), L"\r");
        // Rounds up, and the grid is filled column by column: 10 items in 4 columns give 3 rows,
        // and item 4 goes to row 1, column 1. Without items the loop does not run, so nothing is
        // divided by 0.
        const size_t rows = (items.Count() + columns - 1) / columns;
        auto *const grid = new QGridLayout;
        grid->setSpacing(scaled(4));
        for (size_t i = 0; i < items.Count(); ++i) {
            auto *const box = new QCheckBox(escapeMnemonics(toQ(items[i])));
            // The plain name is kept here for storeCheckedItems(), because the label has its
            // mnemonics escaped.
            box->setObjectName(toQ(items[i]));
            box->setChecked(checked.Find(items[i]));
            // Connected after setChecked(), which would otherwise store a list made from only the
            // boxes built so far.
            connect(box, &QCheckBox::toggled, this, &TagElementsPage::storeCheckedItems);
            grid->addWidget(box, static_cast<int>(i % rows), static_cast<int>(i / rows));
            boxes_.push_back(box);
        }
        auto *const group = new Group(heading);
        group->body()->addLayout(grid);
        group->setEnabled(writesTags());
        connect(&form(), &Form::changed, group, [this, group] { group->setEnabled(writesTags()); });
        addWidget(group);
    }

    // Both groups share one option, so the list is rebuilt from the boxes of both.
    void storeCheckedItems()
    {
        XStrList checked;
        for (const QCheckBox *box : boxes_)
            if (box->isChecked())
                checked.Add(toX(box->objectName()));
        form().change(L"WriteTagElements", joinTagElements(checked));
    }

    std::vector<QCheckBox *> boxes_;
};

class OnlinePage : public OptionsPage
{
public:
    explicit OnlinePage(const OptionsTarget &target) : OptionsPage(onlineOptions(), target)
    {
        addWidget(internet_);
    }
    bool panelValidate() override { return OptionsPage::panelValidate() && internet_->panelValidate(); }
    void panelCommit() override
    {
        OptionsPage::panelCommit();
        internet_->panelCommit();
    }

private:
    QXInternetSettings *internet_ = new QXInternetSettings;
};

}   // namespace

CDRipperOptionsMeta::CDRipperOptionsMeta(const CDRipperProfile &profile) : OptionsWindow("Metadata Options")
{
    // Outlives the window, so that the next one opens on the page where the last was confirmed. A
    // cancel leaves it alone.
    static int lastConfirmedPage = 0;
    const OptionsTarget target = {profile, std::nullopt};
    addPage("Album Art", "image", [target] { return new OptionsPage(albumArtOptions(), target); });
    addPage("Glossorb", "magic", [target] { return makeGlossorbPage(target); });
    const int elements = addPage("ID Tags", "tags", [target] { return new TagElementsPage(target); });
    const int custom = addPage("Custom Tags", "tag", [target] { return makeCustomTagsPage(target); });
    addPage("Cache", "hdd", [target] { return new OptionsPage(cacheOptions(), target); });
    addPage("Online", "globe2", [target] { return new OnlinePage(target); });
    addCancelButton();
    addAcceptButton();
    setPreferredSize(1000, 690);

    // The tags page, if it exists, may hold a choice not saved yet, so it is asked before the
    // profile. The lambda captures a copy of the profile, because the reference may not outlive
    // the constructor's call.
    connect(this, &OptionsWindow::pageShown, this, [=, this](int shown) {
        const auto *const tags = static_cast<TagElementsPage *>(page(elements));
        if (shown == custom)
            page(custom)->setEnabled(tags ? tags->writesTags() : !profile.queryUInt(L"DisableTagWriting"));
    });
    connect(this, &QDialog::accepted, this, [this] { lastConfirmedPage = currentPage(); });
    // Comes after the connections, since the page shown first may already be the one for custom
    // tags.
    showPage(lastConfirmedPage);
}
