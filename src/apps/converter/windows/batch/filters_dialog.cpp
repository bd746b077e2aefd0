/*
 * Edits the filter of a batch session, with one tab and one pane for each field. The lists are
 * filled from two sources: audio types come at once from the session's reader, while tag values
 * come from a background scan of the folders and arrive field by field. Both go through
 * showValues, which checks the values that the filter does not exclude. The session's filter stays
 * as it is until apply writes all fields back in one step, so Cancel only has to go back.
 */
#include "apps/converter/windows/batch/filters_dialog.h"

#include "apps/converter/windows/check_list_view.h"
#include "apps/converter/windows/commands.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QComboBox>
#include <QStackedWidget>
#include <QTabBar>

// The filter uses the number at the start of the chosen text.
static constexpr const char *DateChoices[] = {
    "[date not checked, all files included]",
    "1 Day (24 hours)",
    "2 Days",
    "3 Days",
    "4 Days",
    "5 Days",
    "6 Days",
    "7 Days (1 week)",
    "14 Days (2 weeks)",
    "21 Days (3 weeks)",
    "30 Days (1 month)",
    "60 Days (2 months)",
    "91 Days (1/4 year)",
    "182 Days (1/2 year)",
    "273 Days (3/4 year)",
    "365 Days (1 year)",
};

ZKTBatchConverterFiltersDialog::ZKTBatchConverterFiltersDialog(BatchSession &session, const XStrList &folders,
                                                               PanelPtr owner)
    : owner_(std::move(owner)), session_(session), tabs_(new QTabBar)
{
    auto *const panes = new QStackedWidget;
    // Tabs and panes are added in the same loop, so a tab's index is also the index of its pane.
    // The connection below relies on this.
    for (const XStr &field : ZKTFileFilter::filterNames()) {
        tabs_->addTab(toQ(field));
        panes->addWidget(field == ZKTFileFilter::Date ? makeDatePane() : makeListPane(field));
    }
    tabs_->setObjectName("fields");
    tabs_->setAccessibleName("Filter by");
    tabs_->setExpanding(false);
    tabs_->setDrawBase(false);
    // The first tab became current before this connection was made. That does no harm, as the
    // stack also starts with its first pane.
    connect(tabs_, &QTabBar::currentChanged, panes, &QStackedWidget::setCurrentIndex);
    QVBoxLayout *const page = columnLayout(nullptr, Metrics::tableMargin);
    page->addWidget(tabs_);
    page->addWidget(panes, 1);

    auto *const footer = new Footer(Metrics::tableMargin);
    footer->addLeading(helpButton(panelHelpURL()));
    addRejectButton(footer, "cancel", "Cancel", [this] { panelCancel(); });
    addPrimaryButton(footer, "accept", "&OK", [this] { apply(); });
    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    all->addWidget(footer);

    // Both loaders look up their panes in panes_, so they must run after the loop that makes the
    // panes.
    loadAudioTypes();
    loadTagValues(folders);
}

QWidget *ZKTBatchConverterFiltersDialog::makeListPane(const XStr &field)
{
    auto *const values = new ValueListModel(this);
    auto *const table = new CheckListView(field.ToUTF8().c_str(), toQ(field), *values,
                                          CheckListView::SelectionCommands::CheckAndUncheck);
    // The date has no entry in panes_, since it has no list of values. This is why apply handles
    // it separately.
    panes_.emplace(field, ListPane{values, table});
    auto *const group = new Group(toQ(field), 4);
    group->setDetail("Files with an unchecked value are left out, but not those with one that is new later");
    group->body()->addWidget(table);
    for (const bool include : {true, false}) {
        QToolButton *const button = include ? toolButton("includeAll", "Include All", "check2-square")
                                            : toolButton("excludeAll", "Exclude All", "square");
        // The inner function is asked for the state of each row and ignores the row number, so all
        // rows get the same state.
        connect(button, &QToolButton::clicked, values,
                [=] { values->setCheckStates([=](int) { return include; }); });
        group->addButton(button);
    }
    return group;
}

QWidget *ZKTBatchConverterFiltersDialog::makeDatePane()
{
    date_ = new QComboBox;
    date_->setObjectName("date");
    for (const char *choice : DateChoices)
        date_->addItem(choice);
    // A stored text that is not among the choices is added to them. Otherwise the box would stay
    // on its first entry, and OK would replace the stored limit with it. If nothing is stored, the
    // first entry remains chosen.
    for (const XStr &stored : session_.filter().filterForMeta(ZKTFileFilter::Date)) {
        if (date_->findText(toQ(stored)) < 0)
            date_->addItem(toQ(stored));
        date_->setCurrentText(toQ(stored));
    }
    QHBoxLayout *const row = rowLayout(nullptr, 0, Metrics::groupGap);
    row->addWidget(buddyLabel("Only files &modified within", date_));
    row->addWidget(date_);
    row->addStretch();
    auto *const group = new Group(toQ(ZKTFileFilter::Date));
    group->setDetail("Files that were copied or unpacked often keep their old date");
    group->body()->addLayout(row);
    group->body()->addStretch();
    return group;
}

void ZKTBatchConverterFiltersDialog::showValues(const XStr &field, const std::map<QString, XStr> &keysByName)
{
    // The filter stores what is left out, not what is let in. A value that it does not know
    // therefore starts out checked.
    const std::set<XStr> &excluded = session_.filter().filterForMeta(field);
    std::vector<ValueListModel::Entry> entries;
    for (const auto &[name, key] : keysByName)
        entries.push_back({key, name, !excluded.contains(key)});
    // The map is in plain string order, where "10" comes before "9". The rows are sorted again for
    // the reader.
    std::ranges::sort(entries,
                      [](const auto &a, const auto &b) { return compareNaturally(a.name, b.name) < 0; });
    ListPane &pane = panes_.at(field);
    pane.table->setEmptyMessage("funnel", "There are no audio files in the chosen folders");
    pane.values->setEntries(std::move(entries));
    // From here on apply may take the unchecked values from this list. Before that the list is
    // empty and says nothing about the filter.
    pane.isLoaded = true;
}

void ZKTBatchConverterFiltersDialog::loadAudioTypes()
{
    std::map<QString, XStr> types;
    // The name shown and the key differ: a format "Example" with the extension "abc" is shown as
    // "Example  (abc)" and filtered by "ABC". If two formats give the same name, the first one
    // stays.
    for (const QXMediaFormatFilterEntry &format : session_.reader()->formats().formats)
        types.emplace(toQ(format.name + L"  (" + format.extension + L")"), format.extension.Upper());
    showValues(ZKTFileFilter::FileTypes, types);
}

void ZKTBatchConverterFiltersDialog::loadTagValues(const XStrList &folders)
{
    const auto setMessage = [this](const QString &iconName, const QString &message) {
        for (const XStr &field : ZKTFileFilter::metaFieldNames())
            panes_.at(field).table->setEmptyMessage(iconName, message);
    };
    // The tag panes stay unloaded in this case, so OK keeps the values that are already excluded
    // for them.
    if (folders.IsEmpty())
        return setMessage("funnel", "Check a folder first, to filter by its tags");
    // The cache may have read files before this dialog opened, so progress is the difference from
    // the count at the start. With 200 files before and 350 now, it reports 150. At zero, the
    // number is left out.
    const auto showProgress = [=, cache = session_.metaFieldCache(),
                               before = session_.metaFieldCache()->countReadFiles()] {
        const int count = cache->countReadFiles() - before;
        setMessage("hourglass-split", "Reading the tags of the chosen folders..." +
                                          (count > 0 ? " " + formatCount(count, "file") : QString()));
    };
    showProgress();
    connect(&progress_, &QTimer::timeout, this, showProgress);
    progress_.start(250);
    // The cache is fetched before the task starts, so the scan itself does not touch session_.
    // Widgets and the filter are used only in the posted functions.
    scan_.start([this, folders, cache = session_.metaFieldCache()](const BackgroundTask::Post &post) {
        FieldValues found = cache->fieldsForFolders(folders);
        for (const XStr &field : ZKTFileFilter::metaFieldNames()) {
            std::map<QString, XStr> values;
            for (const XStr &value : found[field])
                values.emplace(toQ(value), value);
            // Each field is posted on its own, with its own copy of the name and the values,
            // because the loop moves on before the function has to run.
            post([this, field, values = std::move(values)]() mutable {
                // The first result ends the progress messages, as another tick would overwrite the
                // message that showValues sets. For the later fields, stopping again has no
                // effect.
                progress_.stop();
                // Excluded values that no file has now are listed, too. Otherwise, OK would include them
                // again.
                for (const XStr &value : session_.filter().filterForMeta(field))
                    values.emplace(toQ(value), value);
                showValues(field, values);
            });
        }
    });
}

void ZKTBatchConverterFiltersDialog::apply()
{
    ZKTFileFilter filter = session_.filter();
    filter.setFilterMeta(ZKTFileFilter::Date, {toX(date_->currentText())});
    // A field whose scan has not finished is skipped and keeps its stored exclusions. Writing its
    // empty list would include everything that the user had left out.
    for (const auto &[field, pane] : panes_)
        if (pane.isLoaded)
            filter.setFilterMeta(field, pane.values->keys(false));
    session_.setFilter(std::move(filter));
    host()->panelBacktraceTo(owner_);
}

QWidget *ZKTBatchConverterFiltersDialog::panelInitialFirstResponder()
{
    return tabs_;
}

void ZKTBatchConverterFiltersDialog::panelCancel()
{
    host()->panelBacktraceTo(owner_);
}
