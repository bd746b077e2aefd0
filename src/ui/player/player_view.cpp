/*
 * Shows a playlist in a table and plays the file of the selected row. A new selection leads to
 * openTrack, which opens the file and starts a timer; on each tick refresh copies the player's
 * position and state into the controls. Control goes the other way through the play button and the
 * slider, whose valueChanged seeks. Code that sets the slider itself therefore has to block its
 * signals, or playback would jump.
 */
#include "ui/player/player_view.h"

#include "ui/artwork/picture_view.h"
#include "ui/models/desktop_services.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QDialogButtonBox>
#include <QHeaderView>
#include <QMenu>
#include <QPainter>
#include <QSlider>
#include <QStandardItemModel>

FWPlayerView::FWPlayerView(std::vector<FWPlaylistEntry> playlist) : playlist_(std::move(playlist))
{
    QVBoxLayout *layout = columnLayout(this, 0, 0);
    QVBoxLayout *content = columnLayout(nullptr, Metrics::pageMargin, Metrics::groupGap);
    layout->addLayout(content, 1);
    content->addLayout(makeNowPlaying());
    content->addWidget(makePlaylist(), 1);

    QPushButton *done = pushButton("done", "Done");
    connect(done, &QPushButton::clicked, this, &FWPlayerView::panelCancel);
    auto *footer = new Footer;
    footer->buttons()->addButton(done, QDialogButtonBox::AcceptRole);
    layout->addWidget(footer);
    connect(&timer_, &QTimer::timeout, this, &FWPlayerView::refresh);
}

std::shared_ptr<FWPlayerView> FWPlayerView::newWithURL(const XStr &url)
{
    const std::optional<FWPlaylistEntry> entry = FWPlaylistEntry::entryWithURL(url);
    return entry ? std::make_shared<FWPlayerView>(std::vector{*entry}) : nullptr;
}

QLayout *FWPlayerView::makeNowPlaying()
{
    play_ = iconButton("playPause", "Play", "play-fill", true);
    connect(play_, &QToolButton::clicked, this, [this] {
        playing() ? player_.Pause() : player_.Play();
        refresh();
    });
    slider_ = new QSlider(Qt::Horizontal);
    slider_->setObjectName("position");
    slider_->setAccessibleName("Position");
    // Without tracking, valueChanged comes when the handle is released, so a drag causes one seek
    // instead of many. The steps are milliseconds: 5 seconds for an arrow key, 30 for a page.
    slider_->setTracking(false);
    slider_->setSingleStep(5'000);
    slider_->setPageStep(30'000);
    connect(slider_, &QSlider::valueChanged, this,
            [this](int milliseconds) { player_.Seek({milliseconds / 1000.0}); });
    QHBoxLayout *transport = rowLayout(nullptr, 0, 12);
    transport->addWidget(play_);
    transport->addWidget(slider_, 1);
    transport->addWidget(time_ = new Label({}, Tone::Secondary));

    QVBoxLayout *texts = columnLayout(nullptr, 0, 4);
    texts->addWidget(title_ = titleLabel());
    texts->addWidget(subtitle_ = new Label({}, Tone::Secondary));
    title_->setElideMode(Qt::ElideRight);
    subtitle_->setElideMode(Qt::ElideRight);
    texts->addStretch();
    texts->addLayout(transport);

    QHBoxLayout *row = rowLayout(nullptr, 0, Metrics::groupGap);
    row->addWidget(cover_ = new PictureView("Album art"));
    cover_->setFixedSize(scaled(120), scaled(120));
    row->addLayout(texts, 1);
    return row;
}

QWidget *FWPlayerView::makePlaylist()
{
    auto *model = new QStandardItemModel(0, 2, this);
    for (const FWPlaylistEntry &entry : playlist_) {
        const bool hasBoth = !entry.artist.isEmpty() && !entry.title.isEmpty();
        // An entry with artist A and title B is shown as A, marked with BoldRole, and the detail
        // "- B". Without an artist the title takes the first place and there is no detail.
        auto *name = new QStandardItem(entry.artist.isEmpty() ? entry.title : entry.artist);
        name->setData(!entry.artist.isEmpty(), BoldRole);
        name->setData(hasBoth ? "- " + entry.title : QString(), DetailRole);
        name->setEditable(false);
        auto *duration = new QStandardItem(entry.infoDuration());
        duration->setTextAlignment(Qt::AlignRight | Qt::AlignVCenter);
        duration->setEditable(false);
        model->appendRow({name, duration});
    }
    table_ = new ZKTTableView("playlist", "Playlist");
    table_->setModel(model);
    table_->horizontalHeader()->hide();
    table_->resizeColumnToContents(1);
    table_->setStretchColumn(0);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->setEmptyMessage("music-note-list", "There is nothing to play");
    table_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(table_, &QWidget::customContextMenuRequested, this, &FWPlayerView::showContextMenu);
    // Clearing the selection gives row -1, which openTrack ignores.
    connect(table_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this] { openTrack(table_->selectedRows().value(0, -1)); });

    auto *card = new Card(4);
    card->body()->addWidget(table_);
    return card;
}

void FWPlayerView::showContextMenu(const QPoint &position)
{
    // Below the last row rowAt gives -1. The command is disabled then, so the cast to an index
    // isn't reached with it.
    const int row = table_->rowAt(position.y());
    QMenu *const menu = newContextMenu(this);
    menu->addAction("&Show in File Manager", this,
                    [this, row] { showInFileManager(playlist_[static_cast<size_t>(row)].URL); })
        ->setEnabled(row >= 0);
    menu->popup(table_->viewport()->mapToGlobal(position));
}

// Continues at the current position in the new file, so that users can compare versions of a recording.
void FWPlayerView::openTrack(int row)
{
    if (row < 0)
        return;
    // This points into playlist_, so the vector must not be changed while a track is current.
    current_ = &playlist_[static_cast<size_t>(row)];
    // State and position are read before Open, which replaces the file they belong to. At 40
    // seconds, a file of 60 seconds continues at 40 and one of 30 seconds starts at 0.
    const bool wasPlaying = playing();
    const double position = slider_->value() / 1000.0;
    player_.Open(current_->URL, {position < current_->duration ? position : 0});
    if (wasPlaying)
        player_.Play();

    cover_->setImage(current_->image);
    title_->setText(current_->title);
    subtitle_->setText(current_->artist + " - " + current_->album);
    // A lower maximum can pull the slider's value down, which would emit valueChanged and seek in
    // the file just opened. The limit keeps the number of milliseconds within an int.
    const QSignalBlocker blocker(slider_);
    slider_->setMaximum(static_cast<int>(std::min<double>(current_->duration * 1000, INT_MAX)));
    timer_.start(100);
    refresh();
}

void FWPlayerView::refresh()
{
    if (!current_)
        return;
    const bool isPlaying = playing();
    // The accessible name records which action the button shows, so the icon is replaced when the
    // state changes and not on each tick. This also catches playback that ends by itself.
    if (const QString action = isPlaying ? "Pause" : "Play"; action != play_->accessibleName()) {
        play_->setIcon(icon(isPlaying ? "pause-fill" : "play-fill"));
        play_->setToolTip(action);
        play_->setAccessibleName(action);
    }
    if (const QSignalBlocker blocker(slider_); !slider_->isSliderDown())
        slider_->setValue(
            static_cast<int>(std::min<double>(player_.GetPosition() * 1000, slider_->maximum())));
    // sliderPosition() follows the handle during a drag, while value() waits for the release, so
    // the label shows the time that would be jumped to. A position of 95500 gives 95 seconds.
    time_->setText(CDTimeFormatter::format(static_cast<uint64_t>(slider_->sliderPosition() / 1000)));

    if (const XStr error = player_.TakeError(); !error.IsEmpty()) {
        // The timer stops first, or further ticks would run while the message is open.
        timer_.stop();
        tell(this, toQ(error), {}, [this] { panelCancel(); });
    }
}

QWidget *FWPlayerView::panelInitialFirstResponder()
{
    return play_;
}

void FWPlayerView::panelDidBecomeVisible()
{
    if (!playlist_.empty())
        table_->selectRows({0});
}

void FWPlayerView::panelWillClose()
{
    // The selection is cleared so that selecting the first row is a change again at the next
    // showing; otherwise no signal would come and no file would be opened.
    timer_.stop();
    player_.Close();
    table_->clearSelection();
}

void FWPlayerView::panelCancel()
{
    if (host() && panelReturnTo)
        host()->panelBacktraceTo(panelReturnTo);
    else if (host())
        host()->returnToRootOrClose();
}
