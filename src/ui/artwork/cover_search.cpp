/*
 * Lets the user search for covers by artist and album and pick one from a grid. The search runs on
 * a thread that posts each cover and finally its failures to the main thread, where they are added
 * only if their number is still that of the current search. candidates_ and the tiles of the grid
 * are changed together, so a row is also an index. Forced items come first and survive new
 * searches, while the results after them are replaced.
 */
#include "ui/artwork/cover_search.h"

#include "artwork/artwork_elem.h"
#include "core/settings/global_options.h"
#include "metadata/covers.h"
#include "ui/artwork/album_search_bar.h"
#include "ui/artwork/cover_grid.h"
#include "ui/artwork/images.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QProgressBar>

bool CDRipperChooseAlbumArt::dialogAvailable()
{
    return QXGlobalOptions::allowInternetAccess();
}

CDRipperChooseAlbumArt::CDRipperChooseAlbumArt()
    : Sheet("Search for Album Art", Metrics::tableMargin), bar_(new AlbumSearchBar), grid_(new CoverGrid),
      status_(new Label({}, Tone::Secondary)), progress_(progressBar("progress", "Search", true))
{
    auto *card = new Card(4);
    card->body()->addWidget(grid_);
    grid_->setEmptyMessage("Type an artist or an album to search for covers");
    body()->setSpacing(scaled(Metrics::groupGap));
    body()->addWidget(bar_);
    body()->addWidget(card, 1);

    // An empty range turns the bar into a busy indicator, as the number of covers is not known in
    // advance.
    progress_->setRange(0, 0);
    progress_->setFixedWidth(scaled(96));
    status_->setObjectName("status");
    status_->setElideMode(Qt::ElideRight);
    footer()->addLeading(progress_);
    footer()->addLeading(status_, 1);
    progress_->hide();
    addCancelButton();
    choose_ = addAcceptButton("&Use This Cover");
    choose_->setEnabled(false);
    setPreferredSize(752, 612);

    connect(bar_, &AlbumSearchBar::searchRequested, this, &CDRipperChooseAlbumArt::search);
    connect(grid_, &QListWidget::itemSelectionChanged, this, [this] { choose_->setEnabled(selected()); });
    // When Tab moves the focus to the grid, Qt makes the first cover the current one without selecting it.
    connect(grid_, &QListWidget::currentItemChanged, this, [](QListWidgetItem *current) {
        if (current)
            current->setSelected(true);
    });
    // The double click goes through the button, so it has no effect while the button is disabled.
    connect(grid_, &QListWidget::itemDoubleClicked, choose_, &QPushButton::click);
}

void CDRipperChooseAlbumArt::setSearchTag(const NTag &tag)
{
    bar_->setFromTag(tag);
}

void CDRipperChooseAlbumArt::setForcedItems(std::vector<Candidate> items)
{
    grid_->clear();
    candidates_.clear();
    for (Candidate &item : items)
        addCandidate(std::move(item), {});
    // Counted after adding, because addCandidate skips empty and duplicate items. Until then the
    // old count does no harm: an empty source makes addCandidate ignore it.
    forcedCount_ = candidates_.size();
}

void CDRipperChooseAlbumArt::beginWithCompletionHandler(QWidget *parent,
                                                        std::function<void(int result)> handler)
{
    // A sheet that never opens can't delete itself on closing, so it is deleted here.
    if (!dialogAvailable())
        return deleteLater();
    if (!bar_->isEmpty())
        search();
    runSheet(this, parent, std::move(handler));
}

const CDRipperChooseAlbumArt::Candidate *CDRipperChooseAlbumArt::selected() const
{
    const QList<QListWidgetItem *> items = grid_->selectedItems();
    // The pointer leads into candidates_ and may dangle once a candidate is added or removed, so
    // use it at once and don't keep it.
    return items.isEmpty() ? nullptr : &candidates_[static_cast<size_t>(grid_->row(items.first()))];
}

void CDRipperChooseAlbumArt::search()
{
    // Removes the last tile and the last candidate in pairs until only forced items are left: with
    // 1 forced item and 12 results, 12 pairs go. takeItem passes ownership to the caller, hence
    // the delete.
    for (; candidates_.size() > forcedCount_; candidates_.pop_back())
        delete grid_->takeItem(grid_->count() - 1);
    grid_->setEmptyMessage("Searching for covers…");
    status_->setTone(Tone::Secondary);
    status_->setText("Searching…");
    progress_->show();

    // The texts, the size and the number are captured here on the main thread, because the worker
    // must not access widgets.
    thread_.start([this, number = ++searchNumber_, artist = bar_->artist(), album = bar_->album(),
                   size = CoverGrid::thumbnailSize(), post = MainThreadPoster(this)] {
        const XStrList failures = SearchCovers(artist, album, [&](FoundCover cover) {
            // Decoded on the worker, so that large pictures don't hold up the interface.
            const QImage thumbnail = KLLoadImageFitting(cover.Bytes, size);
            post([this, number, thumbnail, cover = std::move(cover)]() mutable {
                if (number == searchNumber_)
                    addCandidate({std::move(cover.Bytes), toQ(cover.Label), thumbnail}, toQ(cover.Source));
            });
        });
        post([this, number, failures] {
            if (number == searchNumber_)
                onSearchEnded(failures);
        });
    });
}

void CDRipperChooseAlbumArt::addCandidate(Candidate candidate, const QString &source)
{
    // Forced items are compared with all candidates, results only with other results. A found
    // cover that equals the existing one is therefore still shown, with its source.
    const auto results = candidates_.begin() + static_cast<ptrdiff_t>(source.isEmpty() ? 0 : forcedCount_);
    if (candidate.data.empty() ||
        std::ranges::count(results, candidates_.end(), candidate.data, &Candidate::data) > 0)
        return;
    // Search results bring their thumbnail along; forced items may come without one.
    if (candidate.image.isNull())
        candidate.image = KLLoadImageFitting(candidate.data, CoverGrid::thumbnailSize());
    const auto [pixels, file] = QXArtworkElem({}, {}, candidate.data).artworkInfoLines();
    const QString toolTip = QStringList{candidate.label, toQ(pixels), toQ(file), source}.join('\n').trimmed();
    // The candidate is moved from here, so the next statement uses the stored one. Both lists must
    // grow together, as selected() relies on equal positions.
    candidates_.push_back(std::move(candidate));
    grid_->addCover(candidates_.back().image, candidates_.back().label,
                    toQ(pixels + L"  ·  " + file.Left(file.Find(L"  (") - 1)), toolTip);
}

void CDRipperChooseAlbumArt::onSearchEnded(const XStrList &failures)
{
    const size_t count = candidates_.size() - forcedCount_;
    progress_->hide();
    // Failures count as a failed search only if no cover was found. If some sources fail and
    // others deliver, the number of covers is shown with the failures as a warning.
    if (count == 0 && !failures.IsEmpty()) {
        grid_->setEmptyMessage("Covers could not be searched:\n" + toQ(failures.Join(L"\n")),
                               "exclamation-triangle-fill");
        status_->setTone(Tone::Bad);
        status_->setText("The search failed: " + toQ(failures.Join(L"; ")));
        return;
    }
    const QStringList parts{count == 0 ? "No covers found"
                                       : formatCount(static_cast<int64_t>(count), "cover") + " found"};
    // Can be set even when covers were found, since the grid paints it only while it has no tiles.
    grid_->setEmptyMessage("No covers found. Try fewer words.");
    status_->setTone(failures.IsEmpty() ? Tone::Secondary : Tone::Warning);
    status_->setText((parts + toQ(failures)).join("; "));
}
