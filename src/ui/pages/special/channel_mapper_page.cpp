/*
 * Edits which sources make up each output channel. The sources of a channel are one text value in
 * the page's form, and the lists on screen are mere views of it. An edit reads the selected
 * channel's sources, changes that copy and writes the whole list back to the form; refresh() fills
 * both lists from the form's values. The current row of the upper list decides which channel the
 * lower list shows and the buttons change.
 */
#include "ui/models/text.h"
#include "ui/pages/special/special_pages.h"
#include "ui/pages/table_page.h"
#include "ui/pages/tables/effects/channel_map.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QStandardItemModel>

namespace
{

ZKTTableView *makeList(const char *name, const QString &title, QStandardItemModel *model)
{
    auto *const table = new ZKTTableView(name, title);
    table->setModel(model);
    table->horizontalHeader()->hide();
    table->setStretchColumn(0);
    table->setSelectionMode(QAbstractItemView::SingleSelection);
    table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    // With the size hints ignored, the stretch factors of the layouts decide how the space is
    // divided. The minimum height keeps two rows visible.
    table->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    table->setMinimumHeight(scaled(2 * Metrics::rowHeight));
    return table;
}

// The model owns the item and deletes the one it replaces. A row just past the end extends the
// model, which showSources() uses to append.
void setRow(QStandardItemModel *model, int row, const XStr &text, const XStr &detail = {})
{
    auto *const item = new QStandardItem(toQ(text));
    item->setData(toQ(detail), DetailRole);
    item->setEditable(false);
    model->setItem(row, item);
}

// Shows the output channels, and below them the sources of the selected one.
class ZKTDSPPageChannelMapper : public TablePage
{
public:
    ZKTDSPPageChannelMapper(PageTable table, PageContext context)
        : TablePage(std::move(table), std::move(context))
    {
        auto *const card = new Card(4);
        card->body()->addWidget(channelList_);
        QHBoxLayout *const details = rowLayout(nullptr, 0, Metrics::groupGap);
        details->addWidget(makeSourcesGroup(), 2);
        details->addWidget(makeAddGroup(), 3);
        // Relies on TablePage having a vertical layout. The stretch of 1 gives spare height to the
        // card with the output channels.
        auto *const column = static_cast<QVBoxLayout *>(layout());
        column->setSpacing(scaled(Metrics::groupGap));
        column->addWidget(card, 1);
        column->addLayout(details);
        // The selection model can be connected here because makeList() has set the model already;
        // setting a model later would replace it.
        connect(channelList_->selectionModel(), &QItemSelectionModel::currentRowChanged, this,
                [this] { showSources(); });
    }

    bool hasOwnCards() const override { return true; }

private:
    QWidget *makeSourcesGroup()
    {
        const auto removeSelected = [this] {
            ChannelSource::List list = sourcesOf(channel());
            // The list allows a single selected row, so erasing can't shift the index of another
            // row that is still to be removed.
            for (const int row : sourceList_->selectedRows())
                list.erase(list.begin() + row);
            changeSources(list);
        };
        connect(remove_, &QToolButton::clicked, this, removeSelected);
        connect(sourceList_, &ZKTTableView::deleteRequested, this, removeSelected);
        connect(sourceList_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
                [this] { remove_->setEnabled(!sourceList_->selectedRows().isEmpty()); });
        sourceList_->setEmptyMessage({}, "[cleared]");
        sourcesGroup_->addButton(remove_);
        sourcesGroup_->body()->addWidget(sourceList_);
        return sourcesGroup_;
    }

    QWidget *makeAddGroup()
    {
        // This form is separate from that of the page. Its values are just a draft and change
        // nothing until the button appends them to the current channel.
        auto *const source = new Form(channelSourceTable());
        QPushButton *const add = pushButton("addSource", "&Add to Channel", "plus-lg");
        connect(add, &QPushButton::clicked, this, [this, source] {
            const Values &values = source->values();
            ChannelSource::List list = sourcesOf(channel());
            list.push_back({static_cast<uint32_t>(values[L"source"].integer()), values[L"invert"].isOn(),
                            values[L"db"].real()});
            changeSources(list);
        });
        auto *const group = new Group("New Source");
        // Aligns the card with that of the adjacent group, whose heading is higher because of its button.
        group->heading()->setMinimumHeight(remove_->sizeHint().height());
        group->layout()->setSpacing(sourcesGroup_->layout()->spacing());
        group->body()->addWidget(source);
        group->body()->addWidget(add, 0, Qt::AlignRight);
        return group;
    }

    // Channels count from 1, rows from 0. Without a current row, row() is -1, and the result is
    // channel 1.
    int channel() const { return std::max(channelList_->currentIndex().row(), 0) + 1; }
    ChannelSource::List sourcesOf(int number) const
    {
        return ChannelSource::sourcesFromConfig(form()->values()[channelId(number)].text());
    }
    // Replaces the channel's whole value, so callers pass the complete list and not just the new
    // source.
    void changeSources(const ChannelSource::List &list)
    {
        form()->change(channelId(channel()), ChannelSource::configFromSources(list));
    }

    void refresh() override
    {
        const int count = channelCount(form()->values());
        // Must be read before the rows change, since removing rows can move the current index. If
        // channel 6 was selected and 2 channels remain, min(6, 2) - 1 selects row 1, which is
        // channel 2.
        const int current = std::min(channel(), count) - 1;
        channels_->setRowCount(count);
        for (int row = 0; row < count; ++row)
            setRow(channels_, row, XStr::Printf(L"Channel %d", row + 1),
                   ChannelSource::stringFromSources(sourcesOf(row + 1)));
        channelList_->setCurrentIndex(channels_->index(current, 0));
        // Setting the index reports nothing if the row stays the same, but its sources may have
        // changed. They are therefore shown explicitly.
        showSources();
    }

    void showSources()
    {
        sourcesGroup_->heading()->setText(QString("Channel %1 Make-up:").arg(channel()));
        sources_->setRowCount(0);
        for (const ChannelSource &source : sourcesOf(channel()))
            setRow(sources_, sources_->rowCount(), source.label());
        // The new rows aren't selected, so there is nothing to remove until the user selects one.
        remove_->setEnabled(false);
    }

    // The models must be declared before the lists: members are initialized in this order, and
    // makeList() needs its model.
    QStandardItemModel *channels_ = new QStandardItemModel(0, 1, this);
    QStandardItemModel *sources_ = new QStandardItemModel(0, 1, this);
    ZKTTableView *channelList_ = makeList("channelList", "Output channels", channels_);
    ZKTTableView *sourceList_ = makeList("sourceList", "Sources of the channel", sources_);
    Group *sourcesGroup_ = new Group({}, 4);
    QToolButton *remove_ = iconButton("removeSource", "Remove Source", "dash-lg");
};

}   // namespace

std::unique_ptr<SettingsPage> makeChannelMapperPage(PageTable table, PageContext context)
{
    return std::make_unique<ZKTDSPPageChannelMapper>(std::move(table), std::move(context));
}
