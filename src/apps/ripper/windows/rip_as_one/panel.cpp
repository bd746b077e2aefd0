/*
 * Builds the panel in which one SectorRange is edited in two ways, by dragging on a bar and by
 * typing its start, end or length. Both ways write to range_ and then call refresh(), which copies
 * the range back into every control that shows it. Play previews the range as it is at that
 * moment, and OK returns to the main view and hands the range to the session. The track table is
 * for reading only.
 */
#include "apps/ripper/windows/rip_as_one/panel.h"

#include "apps/ripper/windows/player_bar.h"
#include "apps/ripper/windows/rip_as_one/range_bar.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/number_box.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QDialogButtonBox>
#include <QStandardItemModel>

// disc_ is declared before range_ in the class, so it is already set when the range reads its
// limits. Keep that order.
CDRipperRipAsOne::CDRipperRipAsOne(RipperSession &session)
    : session_(session),
      disc_(session.wholeDisc()), range_{disc_->lbaMin(), disc_->lbaMax(), session.disc.trackList()->lbaMin(),
                                         session.disc.trackList()->lbaMax()},
      ok_(primaryButton("accept", "&OK"))
{
    QVBoxLayout *const page = columnLayout(nullptr, Metrics::tableMargin, Metrics::groupGap);
    page->addWidget(titleLabel(panelName()));
    page->addWidget(makeRangeGroup());
    page->addWidget(makeTrackTable(), 1);
    auto *const player = new PlayerBar(preview_, false);
    QPushButton *const cancel = pushButton("cancel", "Cancel");
    auto *const footer = new Footer(Metrics::tableMargin);
    footer->addLeading(player, 100);
    footer->buttons()->addButton(cancel, QDialogButtonBox::RejectRole);
    footer->buttons()->addButton(ok_, QDialogButtonBox::AcceptRole);
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    column->addLayout(page, 1);
    column->addWidget(footer);

    connect(player, &PlayerBar::playRequested, this,
            [this] { preview_.play(*disc_, range_.start, range_.end); });
    connect(&preview_, &RangePreview::failed, this, [this](const QString &reason) { tell(this, reason); });
    connect(cancel, &QPushButton::clicked, this, &CDRipperRipAsOne::panelCancel);
    // The number boxes report a typed value only when editing ends, which has not happened if OK
    // is triggered from the keyboard. interpretText() makes them write it to range_ first.
    connect(ok_, &QPushButton::clicked, this, [this] {
        for (NumberBox *number : numbers_)
            number->interpretText();
        // The button is disabled for an empty range, but the text just interpreted may have made
        // the range empty.
        if (range_.length() == 0)
            return;
        host()->returnToRoot();
        session_.showRange(range_.start, range_.end);
    });
    // Needs bar_, numbers_ and duration_, which makeRangeGroup() creates, and ok_.
    refresh();
    numbers_[0]->selectAll();   // it gets the focus, and what is typed replaces it
}

QWidget *CDRipperRipAsOne::makeRangeGroup()
{
    // Data tracks get no mark, so the bar neither numbers them nor snaps to their start.
    std::vector<CDRipperRipAsOneBar::TrackMark> marks;
    for (const auto &track : disc_->tracks())
        if (track->isAudio())
            marks.push_back({track->number(), track->startLBA()});
    // The bar keeps a reference to range_ and changes it itself, so its signal carries no values
    // and only asks for a refresh.
    auto *const bar = new CDRipperRipAsOneBar(range_, marks);
    connect(bar, &CDRipperRipAsOneBar::dragged, this, &CDRipperRipAsOne::refresh);
    bar_ = bar;

    // The order must match the values listed in refresh(), since both use the same index into
    // numbers_.
    constexpr struct {
        const char *name, *label;
        void (SectorRange::*set)(uint32_t);
    } fields[] = {{"start", "&Start", &SectorRange::setStart},
                  {"end", "E&nd", &SectorRange::setEnd},
                  {"length", "&Length", &SectorRange::setLength}};
    QHBoxLayout *const row = rowLayout();
    for (size_t i = 0; i < numbers_.size(); ++i) {
        NumberBox *const number = numbers_[i] = new NumberBox(0, 999999);
        number->setObjectName(fields[i].name);
        // Otherwise typing 1500 would set the range to 1, 15 and 150 on the way, and refresh()
        // would overwrite the box during typing.
        number->setKeyboardTracking(false);
        // Changing one value can change another, such as the length when the end moves, so all
        // three boxes are written again.
        connect(number, &NumberBox::valueChanged, this, [this, set = fields[i].set](double value) {
            (range_.*set)(static_cast<uint32_t>(value));
            refresh();
        });
        row->addWidget(buddyLabel(fields[i].label, number));
        row->addWidget(number);
        row->addSpacing(scaled(Metrics::groupGap));
    }
    row->addStretch();
    row->addWidget(duration_ = headingLabel());

    auto *const group = new Group("Range");
    group->setDetail("in sectors, 75 a second; drag its ends or type them");
    group->body()->addWidget(bar);
    group->body()->addLayout(row);
    return group;
}

QWidget *CDRipperRipAsOne::makeTrackTable()
{
    using enum TrackColumn;
    auto *const table = new ZKTTableView("tracks", "Tracks");
    auto *const model = new QStandardItemModel(table);
    const auto newItem = [](TrackColumn column, const XStr &text) {
        auto *const item = new QStandardItem(toQ(text));
        item->setEditable(false);
        item->setTextAlignment((column == Title ? Qt::AlignLeft : Qt::AlignRight) | Qt::AlignVCenter);
        return item;
    };
    // The table is filled column by column, and setItem() adds the rows as the first column is
    // filled.
    for (int position = 0; const TrackColumn column : {Check, Title, Length, StartLBA, EndLBA}) {
        model->setHorizontalHeaderItem(
            position, newItem(column, column == Check ? L"Track" : CDRipperColumns::describe(column).title));
        for (int row = 0; const auto &track : disc_->tracks())
            model->setItem(row++, position, newItem(column, TrackInfo(*track).text(column)));
        ++position;
    }
    table->setModel(model);
    table->setSelectionMode(QAbstractItemView::NoSelection);   // the bar and the numbers set the range
    table->setFocusPolicy(Qt::NoFocus);
    // The 0 belongs to the title in column 1, which takes the remaining width through the stretch
    // below.
    for (int column = 0; const int width : {64, 0, 100, 100, 100})
        table->setColumnWidth(column++, scaled(width));
    table->setStretchColumn(1);
    auto *const card = new Card(4);
    card->body()->addWidget(table);
    return card;
}

QWidget *CDRipperRipAsOne::panelInitialFirstResponder()
{
    return numbers_[0];
}

void CDRipperRipAsOne::panelCancel()
{
    host()->returnToRoot();
}

void CDRipperRipAsOne::refresh()
{
    for (size_t i = 0; const uint32_t value : {range_.start, range_.end, range_.length()}) {
        // Without the blocker, setValue() would emit valueChanged, which calls a setter of the
        // range and this method again.
        const QSignalBlocker blocker(numbers_[i]);
        numbers_[i++]->setValue(value);
    }
    // The integer division drops a started second: 1000 sectors at 75 a second are shown as 13
    // seconds.
    duration_->setText(CDTimeFormatter::format(range_.length() / CDFramesPerSecond));
    ok_->setEnabled(range_.length() > 0);
    bar_->update();
}
