/*
 * Lets the user search for a release, preview it and apply it to the disc. search fills matches_
 * and the list; selecting a row runs loadSelectedRelease, which gets the media of the release, and
 * showLoaded then gets the cover. These requests go through startRequest, where a newer one
 * outdates the one before, and their answers are handled on the main thread. The panel ends in
 * finish, which goes back to the previous panel and gives the handler from beginIn its result.
 */
#include "apps/ripper/windows/metadata/manual_search.h"

#include "apps/ripper/state/metadata/lookup.h"
#include "apps/ripper/windows/metadata/release_preview.h"
#include "metadata/covers.h"
#include "metadata/lookup.h"
#include "metadata/providers/on_disc.h"
#include "ui/artwork/album_search_bar.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QDialogButtonBox>
#include <QLineEdit>
#include <QProgressBar>
#include <QStandardItemModel>

#include <limits>

static constexpr const char *SearchHint = "Type the artist or the album, then press Search";

static QList<QStandardItem *> resultRow(const ReleaseMatch &match)
{
    // The second of three discs with the format "CD" is shown as "CD 2/3"; a single disc gets no
    // number.
    const XStr disc =
        match.MediumCount > 1 ? XStr::Printf(L" %d/%d", match.Medium, match.MediumCount) : XStr();
    QList<QStandardItem *> row;
    for (const XStr &text :
         {match.Album, match.Date.Left(4), match.Country, match.Label, match.Format + disc}) {
        row << new QStandardItem(toQ(text).trimmed());
        row.last()->setEditable(false);
        row.last()->setData(static_cast<int>(row.size() == 1 ? Tone::Normal : Tone::Secondary), ToneRole);
    }
    row.first()->setData(toQ(match.Artist), DetailRole);
    return row;
}

CDRipperMetaManualSearch::CDRipperMetaManualSearch(DiscRecord disc, DiscMetadata metadata, XStr profileKey)
    : disc_(std::move(disc)), metadata_(std::move(metadata)), profileKey_(std::move(profileKey)),
      bar_(new AlbumSearchBar)
{
    auto *content = columnLayout(nullptr, Metrics::tableMargin, Metrics::groupGap);
    auto *heading = rowLayout(nullptr, 0, Metrics::groupGap);
    heading->addWidget(titleLabel(panelName()));
    heading->addWidget(
        new Label("This disc has " + formatCount(std::ssize(disc_.AudioTracks()), "track"), Tone::Secondary),
        1);
    content->addLayout(heading);
    content->addWidget(bar_);
    auto *columns = rowLayout(nullptr, 0, Metrics::groupGap);
    columns->addWidget(makeResultList(), 3);
    columns->addWidget(preview_ = new ReleasePreview, 2);
    content->addLayout(columns, 1);

    QVBoxLayout *layout = columnLayout(this, 0, 0);
    layout->addLayout(content, 1);
    layout->addWidget(makeFooter());

    // The first audio track need not be the first track of the disc, and the metadata may have too
    // few tracks for its index.
    if (const std::vector<size_t> audio = disc_.AudioTracks();
        !audio.empty() && audio[0] < metadata_.Tracks.size())
        bar_->setFromTag(metadata_.Tracks[audio[0]]);
    connect(bar_, &AlbumSearchBar::searchRequested, this, &CDRipperMetaManualSearch::search);
}

QWidget *CDRipperMetaManualSearch::makeResultList()
{
    resultModel_ = new QStandardItemModel(this);
    resultModel_->setHorizontalHeaderLabels({"Release", "Year", "Country", "Label", "Medium"});
    resultList_ = new ZKTTableView("releases", "Releases");
    resultList_->setModel(resultModel_);
    resultList_->setSelectionMode(QAbstractItemView::SingleSelection);
    int column = 0;
    // The widths are for columns 1 to 4, since the column is increased before its use. Column 0
    // takes the remaining space.
    for (const int width : {54, 76, 124, 84})
        resultList_->setColumnWidth(++column, scaled(width));
    resultList_->setStretchColumn(0);
    resultList_->setEmptyMessage("search", SearchHint);
    connect(resultList_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &CDRipperMetaManualSearch::loadSelectedRelease);
    // A click on the row that is already selected doesn't change the selection, but it is a
    // choice, so selectClosestMedium must not move away from it.
    connect(resultList_, &ZKTTableView::clicked, this, [this] { isPreselected_ = false; });
    connect(resultList_, &ZKTTableView::returnPressed, this, &CDRipperMetaManualSearch::apply);
    connect(resultList_, &ZKTTableView::doubleClicked, this, [this] {
        applyWhenLoaded_ = true;   // the first click may have selected the release
        apply();
    });

    auto *card = new Card(4);
    card->body()->addWidget(resultList_);
    return card;
}

QWidget *CDRipperMetaManualSearch::makeFooter()
{
    progress_ = progressBar("progress", "Search", true);
    progress_->setRange(0, 0);
    progress_->setFixedWidth(scaled(96));
    status_ = new Label({}, Tone::Secondary);
    status_->setObjectName("status");
    status_->setElideMode(Qt::ElideRight);
    QPushButton *cancel = pushButton("cancel", "Cancel");
    useDiscTitles_ = pushButton("useDiscTitles", "Use Titles on the &Disc");
    apply_ = primaryButton("apply", "&Use This Release");
    apply_->setEnabled(false);
    connect(cancel, &QPushButton::clicked, this, &CDRipperMetaManualSearch::panelCancel);
    connect(useDiscTitles_, &QPushButton::clicked, this, [this] { finish(DiscTitlesWanted); });
    connect(apply_, &QPushButton::clicked, this, &CDRipperMetaManualSearch::apply);

    auto *footer = new Footer(Metrics::tableMargin);
    footer->addLeading(helpButton(panelHelpURL()));
    footer->addLeading(progress_);
    footer->addLeading(status_, 1);
    footer->buttons()->addButton(cancel, QDialogButtonBox::RejectRole);
    footer->buttons()->addButton(apply_, QDialogButtonBox::AcceptRole);
    footer->buttons()->addButton(useDiscTitles_, QDialogButtonBox::AcceptRole);
    useDiscTitles_->setVisible(hasDiscTitles());   // the box shows each button that is added
    progress_->hide();
    return footer;
}

bool CDRipperMetaManualSearch::hasDiscTitles() const
{
    return !IsMetadataBlank(ReadCDTextTags(disc_));
}

void CDRipperMetaManualSearch::showLookupResult(const QString &failures)
{
    const QString result = failures.isEmpty()
                               ? "No service knows the titles of this disc."
                               : "The titles of this disc could not be looked up:\n" + failures;
    // Kept in a member so that showMatches can repeat the advice when a later search has no
    // results.
    nextSteps_ = hasDiscTitles() ? "\n\nThe disc itself has titles: press Use Titles on the Disc." : "";
    nextSteps_ += "\n\nPress Cancel to type the titles yourself, or to go on without them."
                  "\nAfterwards, press Rip to rip the disc.";
    resultList_->setEmptyMessage(failures.isEmpty() ? "search" : "exclamation-triangle-fill",
                                 result + "\n\n" + SearchHint + "." + nextSteps_);
}

// Returns the name that was searched before, if what is typed now only has some of its words. But words that
// are now in the other field were moved there.
static XStr fullName(const XStr &searched, const XStr &typed, const XStr &otherField)
{
    const QStringList before = toQ(searched).split(' ', Qt::SkipEmptyParts),
                      words = toQ(typed).split(' ', Qt::SkipEmptyParts);
    // After a search for "Blue Night Songs", typing "blue song" keeps the full name: two words are
    // fewer than three, and each occurs in it, if only as a part of a word.
    const bool isShortened = !words.isEmpty() && words.size() < before.size() &&
                             std::ranges::all_of(words, [&](const QString &word) {
                                 return toQ(searched).contains(word, Qt::CaseInsensitive);
                             });
    // With "blue songs" here and "Night" in the other field, no word of the searched name is lost,
    // so what is typed counts.
    const bool isMoved = std::ranges::all_of(before, [&](const QString &word) {
        return words.contains(word, Qt::CaseInsensitive) ||
               toQ(otherField).contains(word, Qt::CaseInsensitive);
    });
    return isShortened && !isMoved ? searched : typed;
}

XStr CDRipperMetaManualSearch::artist() const
{
    return fullName(searchedArtist_, bar_->artist(), bar_->album());
}

XStr CDRipperMetaManualSearch::album() const
{
    return fullName(searchedAlbum_, bar_->album(), bar_->artist());
}

void CDRipperMetaManualSearch::beginIn(ZKTPanelHostBase *host, std::function<void(int result)> handler)
{
    previousPanel_ = host->currentPanel();
    handler_ = std::move(handler);
    host->setCurrentPanel(shared_from_this());
    if (!bar_->isEmpty())
        search();
}

QWidget *CDRipperMetaManualSearch::panelInitialFirstResponder()
{
    return bar_;
}

// Runs the request on the other thread and the handler on the main thread. The request must
// therefore own copies of what it needs and not touch the panel. The handler gets an empty
// optional if the network failed.
template <class Request, class Handler>
void CDRipperMetaManualSearch::startRequest(const QString &status, Request request, Handler handle)
{
    status_->setTone(Tone::Secondary);
    status_->setText(status);
    progress_->show();
    thread_.start([this, request, handle, number = ++requestNumber_, post = MainThreadPoster(this)] {
        std::optional<decltype(request())> answer;
        QString failure;
        try {
            answer = request();
        } catch (const KL::network_error &error) {
            failure = QString::fromUtf8(error.what());
        }
        post([=, this] {
            // If request 4 answers after request 5 was started or after the panel was closed, its
            // number no longer matches and the answer is dropped.
            if (number != requestNumber_)
                return;
            // Comes before the handler, which may start the next request. Afterwards, it would end
            // that one.
            endRequest(failure);
            handle(answer);
        });
    });
}

void CDRipperMetaManualSearch::endRequest(const QString &failure)
{
    // An answer may already be on its way to the main thread when the request is aborted. The new
    // number makes it stale.
    ++requestNumber_;
    thread_.abort();
    progress_->hide();
    status_->setTone(failure.isEmpty() ? Tone::Secondary : Tone::Bad);
    status_->setText(failure.isEmpty() ? summary_ : "The request failed: " + failure);
}

// Changes with everything that the user does in the search fields.
static auto stateOfFocus(const QWidget &panel)
{
    const QWidget *const focus = panel.window()->focusWidget();
    const auto *const field = qobject_cast<const QLineEdit *>(focus);
    return field ? std::tuple(focus, field->text(), field->cursorPosition(), field->selectedText())
                 : std::tuple(focus, QString(), 0, QString());
}

// Also returns the other editions of the disc, whose titles may be translated. The edition that the search
// finds comes first, since the user may have chosen it before.
static std::vector<ReleaseMatch> searchWithEditions(const DiscRecord &disc, const XStr &artist,
                                                    const XStr &album)
{
    std::vector<ReleaseMatch> editions, found = SearchReleases(artist, album);
    try {
        editions = FindEditionsOfDisc(disc);
    } catch (const KL::network_error &) {   // the results of the search are still useful
    }
    const auto isIn = [](const std::vector<ReleaseMatch> &list) {
        return [&list](const ReleaseMatch &match) {
            return std::ranges::any_of(list, [&](const ReleaseMatch &other) {
                // The discs of a set share the Id of their release, so the medium is compared too.
                return other.Id == match.Id && other.Medium == match.Medium;
            });
        };
    };
    // With the editions A, B, C and the results C, D, the editions become C, A, B. Only D then
    // remains of the results, and the list returned is C, A, B, D.
    std::ranges::stable_partition(editions, isIn(found));
    std::erase_if(found, isIn(editions));
    editions.insert(editions.end(), found.begin(), found.end());
    return editions;
}

void CDRipperMetaManualSearch::search()
{
    // The search itself uses the text as typed. The full names are kept here, so shortening a name
    // several times in a row doesn't lose it.
    searchedArtist_ = artist();
    searchedAlbum_ = album();
    summary_.clear();
    // If a row was selected, this runs loadSelectedRelease, which drops the release and its cover.
    // It must come while matches_ still fits the rows, and after summary_ is cleared, because
    // endRequest shows that text.
    resultList_->clearSelection();
    resultModel_->setRowCount(0);
    matches_.clear();
    media_.clear();
    resultList_->setEmptyMessage("search", "Searching…");
    startRequest(
        "Searching MusicBrainz…",
        [disc = disc_, artist = bar_->artist(), album = bar_->album(), isEdited = bar_->isEdited()] {
            return isEdited ? SearchReleases(artist, album) : searchWithEditions(disc, artist, album);
        },
        [this, before = stateOfFocus(*this)](const std::optional<std::vector<ReleaseMatch>> &matches) {
            if (!matches)
                return resultList_->setEmptyMessage("x-octagon-fill", "MusicBrainz could not be searched");
            showMatches(*matches);
            // The list must not get what the user is typing, nor the Return after it.
            if (!matches_.empty() && stateOfFocus(*this) == before)
                resultList_->setFocus();
        });
}

void CDRipperMetaManualSearch::showMatches(const std::vector<ReleaseMatch> &matches)
{
    for (const ReleaseMatch &match : matches) {
        if (HasTrackCountOf(disc_, match.TrackCount)) {
            // Row n of the list shows matches_[n], so both grow together. loadSelectedRelease
            // relies on it.
            matches_.push_back(match);
            resultModel_->appendRow(resultRow(match));
        }
    }
    const QString tracks = formatCount(std::ssize(disc_.AudioTracks()), "track");
    resultList_->setEmptyMessage(
        "search", matches.empty() ? "Nothing found. Check the spelling, or try fewer words." + nextSteps_
                                  : "None of the releases found has " + tracks + "." + nextSteps_);
    if (matches_.empty())
        return;
    // Set before a row is selected, since that calls endRequest, which shows it as the status.
    summary_ = formatCount(std::ssize(matches_), "release") + " with " + tracks;
    resultList_->selectRow(0);
    // selectRow runs loadSelectedRelease, which clears this flag, so it is set afterwards. The
    // answer with the media comes later and finds it set.
    isPreselected_ = true;
}

void CDRipperMetaManualSearch::loadSelectedRelease()
{
    endRequest();
    release_.reset();
    cover_.clear();
    // A double click on the previous row must not apply this one.
    isPreselected_ = isLoadingCover_ = applyWhenLoaded_ = false;
    preview_->clear();
    apply_->setEnabled(false);
    const QList<int> rows = resultList_->selectedRows();
    if (rows.isEmpty())
        return;
    const ReleaseMatch match = matches_[static_cast<size_t>(rows.first())];
    // The discs of a set share one answer: going from disc 1 to disc 2 of the loaded release needs
    // no new request for the tracks.
    if (showLoaded(match))
        return;
    startRequest(
        "Loading the tracks…", [disc = disc_, id = match.Id] { return FetchMedia(disc, id); },
        [this, match](const std::optional<std::vector<Release>> &media) {
            if (!media)
                return;
            media_ = *media;
            mediaId_ = match.Id;
            if (isPreselected_)
                selectClosestMedium();
            // If selectClosestMedium has selected another row, loadSelectedRelease has run again,
            // found the media loaded and set release_. If the row is still the same, release_ is
            // empty and the release is shown now.
            if (!release_ && !showLoaded(match))
                endRequest("this release no longer fits the disc");
        });
}

// The search finds all discs of a set that have as many tracks. Only the lengths tell which one this is.
void CDRipperMetaManualSearch::selectClosestMedium()
{
    constexpr int64_t unknown = std::numeric_limits<int64_t>::max();
    // Differences of 200 and 400 ms give 300; a track of unknown length adds to neither the sum
    // nor the count. A release without any lengths gets the largest value, so it comes last and
    // fails the limit below.
    const auto averageDifference = [this](const Release &release) {
        int64_t sum = 0, count = 0;
        for (const size_t index : disc_.AudioTracks())
            if (const int length = release.LengthsMs[index]; length > 0) {
                sum += std::abs(length - disc_.MillisecondsOf(index));
                ++count;
            }
        return count ? sum / count : unknown;
    };
    // If the closest one doesn't fit, this may be a disc whose lengths are unknown.
    constexpr int64_t maxDifference = 2 * TrackLengthToleranceMs;
    const auto closest = std::ranges::min_element(media_, {}, averageDifference);
    if (closest == media_.end() || averageDifference(*closest) > maxDifference)
        return;
    const auto match = std::ranges::find_if(matches_, [&](const ReleaseMatch &candidate) {
        return candidate.Id == mediaId_ && candidate.Medium == closest->Medium;
    });
    if (match != matches_.end())
        resultList_->selectRow(static_cast<int>(match - matches_.begin()));
}

bool CDRipperMetaManualSearch::showLoaded(const ReleaseMatch &match)
{
    const auto release = std::ranges::find(media_, match.Medium, &Release::Medium);
    // media_ holds the discs of the release mediaId_, and the same medium number in another
    // release must not match. Nothing has been changed yet, so the caller can still load the
    // release or report that it doesn't fit.
    if (match.Id != mediaId_ || release == media_.end())
        return false;
    release_ = *release;
    preview_->showRelease(disc_, *release);
    apply_->setEnabled(true);
    isLoadingCover_ = release->HasFrontCover;
    if (isLoadingCover_)
        startRequest(
            "Loading the cover…", [id = release->Id] { return FetchFrontCover(id); },
            [this](const std::optional<XMem> &cover) {
                isLoadingCover_ = false;
                cover_ = cover.value_or(XMem());
                preview_->showCover(cover_);
                // endRequest has just put the reason there, so this goes in front of it.
                if (!cover)
                    status_->setText("The cover could not be loaded. " + status_->text());
                apply_->setEnabled(true);   // if there is none, the user decides again
                // Without a cover, the release isn't applied by itself. If the user presses the
                // button again, isLoadingCover_ is false and apply goes on with an empty cover.
                if (applyWhenLoaded_ && cover)
                    apply();
            });
    // While the cover is loading, this just disables the button and keeps the flag for the handler
    // above. Without a cover to wait for, it applies the release now.
    if (applyWhenLoaded_)
        apply();
    return true;
}

void CDRipperMetaManualSearch::apply()
{
    if (!release_)
        return;
    if (isLoadingCover_) {
        applyWhenLoaded_ = true;
        apply_->setEnabled(false);
        return;
    }
    clMetaData::ApplyChosenRelease(disc_, release_->Tracks, release_->ArtistNames, cover_, profileKey_,
                                   metadata_);
    finish(ReleaseApplied);
}

void CDRipperMetaManualSearch::finish(int result)
{
    // The host may let go of the panel when it goes back, so this keeps the panel alive until the
    // handler has returned.
    const PanelPtr self = shared_from_this();
    // Taken out first, since going back may close this panel. If panelWillClose then calls finish
    // again, it finds no handler, and the result is given just once.
    const auto handler = std::exchange(handler_, {});
    if (PanelPtr previous = std::move(previousPanel_); previous && host())
        host()->panelBacktraceTo(std::move(previous));
    if (handler)
        handler(result);
}

void CDRipperMetaManualSearch::panelWillClose()
{
    endRequest();
    // Keeps the panel alive, since the handler may use it.
    const PanelPtr previous = std::move(previousPanel_);
    // previousPanel_ is empty by now, so finish doesn't go back while the panel is closing. If a
    // result was given before, the handler is gone too and isn't called again.
    finish(Cancelled);
}
