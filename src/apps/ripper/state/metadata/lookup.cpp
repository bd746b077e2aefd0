/*
 * Fetches tags and cover for the shown disc on a background thread and brings them into the disc
 * model on the main thread. Every request goes through start(), which makes a new Run and hands
 * the thread its own copy of the track list. Titles may come back early through showTitles();
 * finish() takes the final answer, reports failures and may start a follow-up lookup. currentRun_
 * decides whether an answer still counts: a callback whose run is no longer the current one does
 * nothing to the disc.
 */
#include "apps/ripper/state/metadata/lookup.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "artwork/tag_artwork.h"
#include "core/settings/global_options.h"
#include "core/threads/events.h"
#include "core/threads/threads.h"
#include "metadata/cache.h"
#include "metadata/providers/on_disc.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

struct MetadataLookup::Answer {
    MetaLookupResult result;
    DiscMetadata found;
};

// Shared by the main thread and the lookup thread, so it outlives currentRun_ when a lookup is
// replaced while its thread is still working.
struct MetadataLookup::Run {
    MetaLookupSpec spec;
    bool asksAgain = false;   // the user has requested it, since a service had not answered
    // The tags at the start, against which merge() detects what the user has edited since.
    DiscMetadata initialMetadata;
    XEvent abort;
    // Atomic, because the lookup thread sets it while cancel() reads it on the main thread.
    std::atomic<bool> haveAnyMeta = false;
    std::optional<ArtworkList> picturesWithTitles;   // those of the disc when it got its titles
    bool hasInterruptedCover = false;                // of a lookup that only lacked the cover

    // Only the lookup thread uses these until it has finished.
    Answer answer;
    TrackTags marks;               // those of faulty tracks, if the disc is new
    bool needsProviders = false;   // set if the local sources were not sufficient
    bool isDiscUnknown = false;    // set if all active providers have answered, and none has found it
};

MetadataLookup::MetadataLookup(ShownDisc &disc, const ProfileSettings &settings, RipperPrompts &prompts)
    : disc_(disc), settings_(settings), prompts_(prompts)
{
    connect(&disc, &ShownDisc::trackListChanged, this, [this] {
        typedBarCode_.Clear();
        endLookup();
    });
}

MetadataLookup::~MetadataLookup()
{
    // The thread holds its own reference to the run, so it can still read the event after this
    // object has let go of it.
    if (currentRun_)
        currentRun_->abort.Set();
}

bool MetadataLookup::requireInternet()
{
    if (QXGlobalOptions::allowInternetAccess())
        return true;
    prompts_.showMessage("Vellumsong internet access disabled in app configuration!\n\n"
                         "Cannot get metadata from internet services.",
                         5);
    return false;
}

void MetadataLookup::getMeta()
{
    // Must come before start(), which takes the snapshot of the initial tags. Stamped later, these
    // tags would look like edits of the user in merge().
    disc_.stampCustomTags();
    start({.Instant = true});
}

void MetadataLookup::getMetaRefresh()
{
    start({.Forced = true});
}

void MetadataLookup::getBetterTitles()
{
    start({}, true);
}

void MetadataLookup::retrieveFrom(const XStr &provider, bool preferExisting, const XStr &barCode)
{
    if (!barCode.IsEmpty())
        typedBarCode_ = barCode;
    // Local sources pass the first test, so they work without internet access and cause no
    // message.
    if (!clMetaData::IsOnlineProvider(provider) || requireInternet())
        start({.Provider = provider,
               .MergeMeta = true,
               .PreferExisting = preferExisting,
               .Forced = true,
               .BarCode = barCode});
}

bool MetadataLookup::isFindingTitles() const
{
    // A run counts as finding titles until picturesWithTitles has a value, even if that is an
    // empty list.
    return currentRun_ && !currentRun_->picturesWithTitles;
}

void MetadataLookup::start(MetaLookupSpec spec, bool asksAgain)
{
    // A lookup that still needs its titles is not interrupted. One that only waits for the cover
    // is, and is replaced below.
    if (!disc_.trackList() || isFindingTitles())
        return;
    // Read before discard(), which clears currentRun_. Past the check above, a running lookup can
    // only be one that lacks its cover.
    const bool hasInterruptedCover = isRunning();
    discard();
    const auto run = currentRun_ = std::make_shared<Run>();
    run->hasInterruptedCover = hasInterruptedCover && !spec.Provider.IsEmpty();
    run->spec = std::move(spec);
    run->asksAgain = asksAgain;
    run->spec.ProfileKey = settings_.profile().registryKey();
    run->initialMetadata = disc_.trackList()->metadata();
    if (run->spec.Instant)
        disc_.beginReadingCache({run, &run->initialMetadata});
    run->abort.Open();
    // A disc from the cache can lack only its cover.
    if (!run->spec.Instant && !run->spec.Forced && disc_.trackList()->lacksCover &&
        !disc_.trackList()->lacksBestTitles && !disc_.trackList()->isMetaBlank())
        run->picturesWithTitles = artWorkElems(disc_.firstTrackTags());
    progressText_.clear();
    progressPercent_ = 0;
    Q_EMIT progressChanged();
    Q_EMIT runningChanged();

    const MainThreadPoster post(this);
    const auto onStatus = [this, run, post](const XStr &text, int percent) {
        post([this, run, text, percent] {
            if (run->abort.IsSet())
                return;
            progressText_ = toQ(text);
            progressPercent_ = percent;
            Q_EMIT progressChanged();
        });
    };
    // The copy and the profile name are taken here, on the main thread, so that the lookup thread
    // needs neither disc_ nor settings_.
    runInBackground(this, [this, run, post, onStatus, copy = disc_.trackList()->copyForMetaOps(),
                           profile = settings_.profile().profileName()] {
        const auto onTitles = [&](const MetaLookupResult &result, const DiscMetadata &found) {
            // A second copy, because the lookup goes on using the first one for the cover.
            const CDDATrackList::Pointer titled = copy->copyForMetaOps();
            titled->setMetadata(found);
            titled->stampCustomMetaWithProfile(profile);
            post([this, run, titles = Answer{result, titled->takeMetadata()}]() mutable {
                if (run == currentRun_ && isFindingTitles() && !run->abort.IsSet())
                    showTitles(*run, titles);
            });
        };
        const bool isComplete = RunGuarded([&] {
            // Only the marks are kept from this read; the tags come from getMetaWith() below.
            if (run->spec.Instant)
                if (std::optional<DiscMetadata> cached = LoadCachedMetadata(copy->discRecord()))
                    run->marks = std::move(cached->Tracks);
            run->answer.result = copy->getMetaWith(
                run->spec, {onStatus, [run] { run->haveAnyMeta = true; }, onTitles}, &run->abort);
            copy->stampCustomMetaWithProfile(profile);
            const bool needsTitles =
                copy->shouldAutoGetMeta() && (!run->answer.result.WasFromCache || copy->isMetaBlank());
            // With other titles, the next tracks would get into another folder than the ripped ones.
            const bool canGetBetterTitles =
                (copy->lacksBestTitles || copy->lacksLookup) && copy->rippedFiles.empty();
            // For example, a cached disc with titles but no cover gives needsTitles = false and
            // lacksCover = true, so finish() starts a second lookup with the providers.
            run->needsProviders =
                run->spec.Instant && (needsTitles || copy->lacksCover || canGetBetterTitles);
            // A lookup of local sources or of a single provider proves nothing about the others,
            // and neither does one with failures.
            run->isDiscUnknown = !run->answer.result.Found && run->answer.result.Failures.IsEmpty() &&
                                 !run->spec.Instant && run->spec.Provider.IsEmpty();
            run->answer.found = copy->takeMetadata();
        });
        if (!isComplete) {   // without tags, there is nothing to merge
            run->answer.result = {};
            run->needsProviders = false;
        }
        // The comparison drops the answer if the run was ended or replaced while the thread was
        // working.
        return [this, run] {
            if (run == currentRun_)
                finish(*run);
        };
    });
}

// Keeps the changes that the user has made since the lookup started.
void MetadataLookup::merge(const Run &run, Answer &answer)
{
    // Carries the differences between the initial and the current tags over into the answer, which
    // then replaces the current tags as a whole. If the user has corrected one title meanwhile,
    // that correction survives.
    applyDiscChanges(run.initialMetadata, disc_.trackList()->metadata(), answer.found);
    disc_.replaceMetadata(std::move(answer.found), !run.spec.Instant);
}

void MetadataLookup::showTitles(Run &run, Answer &titles)
{
    merge(run, titles);
    // Taken after the merge, so that finish() can tell whether the pictures have changed since.
    // Setting it also makes isFindingTitles() false, hence the signal, although the lookup goes
    // on.
    run.picturesWithTitles = artWorkElems(disc_.firstTrackTags());
    Q_EMIT runningChanged();
    followUp(run, titles.result);
}

void MetadataLookup::finish(Run &run)
{
    disc_.endReadingCache();
    if (!run.marks.empty())   // first, since the merge saves a disc that was edited meanwhile
        disc_.trackList()->restoreRipResults(run.marks);
    const MetaLookupResult &result = run.answer.result;
    const bool hasShownTitles = run.picturesWithTitles.has_value();
    // Titles that were shown early are not merged again. Then only the pictures are added, and
    // only if those of the disc are still the same as at that time.
    if (result.Found && !hasShownTitles)
        merge(run, run.answer);
    else if (result.Found && artWorkElems(disc_.firstTrackTags()) == run.picturesWithTitles)
        disc_.addFoundPictures(run.answer.found);
    if (!run.marks.empty())
        disc_.refreshRipState();
    if (run.isDiscUnknown && !run.abort.IsSet())
        disc_.onUnknown();
    const bool hasAsked = !run.spec.Instant && !run.abort.IsSet();
    if (disc_.trackList()->lacksCover && hasAsked) {
        // The reference is to the disc's own list, so the inserted line does not get into result,
        // whose failures followUp() shows.
        XStrList &failure = disc_.trackList()->coverFailure = result.Failures;
        failure.InsertAt(0, L"The cover could not be fetched.");
    }
    // If no service has answered, there may still be CD-Text.
    if (!result.Failures.IsEmpty() && hasAsked &&
        (disc_.trackList()->lacksLookup || (!result.Found && disc_.trackList()->isMetaBlank()))) {
        disc_.trackList()->lacksLookup = true;   // also if no service knew the disc at an earlier time
        XStrList &failure = disc_.trackList()->titlesFailure = result.Failures;
        failure.InsertAt(0, L"The titles could not be looked up.");
    }
    // The local sources were not enough, so the providers are asked next. The run must be reset
    // first: it still counts as finding titles, and start() would return at once. A cancelled run
    // doesn't get here.
    if (run.needsProviders && !run.abort.IsSet() && QXGlobalOptions::allowInternetAccess()) {
        currentRun_.reset();
        return start({});
    }
    // Has to be evaluated before endLookup(), which sets the abort event of this very run. It
    // resumes the search for a cover that a request to a single provider had interrupted.
    const bool needsCover = run.hasInterruptedCover && disc_.trackList()->lacksCover && !run.abort.IsSet();
    endLookup();
    // The run is still valid here, since the callback that called finish() holds a reference. If
    // titles were shown early, showTitles() has already done this.
    if (!run.spec.Instant && !hasShownTitles)
        followUp(run, result);
    if (needsCover)
        start({});
}

bool MetadataLookup::shouldSearchManually() const
{
    return disc_.trackList()->isMetaBlank() && QXGlobalOptions::allowInternetAccess() &&
           !XRegistry::GetDWORD(noManualSearchSetting);
}

void MetadataLookup::followUp(const Run &run, const MetaLookupResult &result)
{
    const MetaLookupSpec &spec = run.spec;
    const QString failures = toQ(result.Failures.Join(L"\n"));
    const auto showResult = [&](const QString &text) {
        prompts_.showDiscMessage(failures.isEmpty() ? text : text + ("\n\n" + failures));
    };
    const bool isRefresh = spec.Forced && spec.Provider.IsEmpty();
    // Without an answer, there may still be CD-Text.
    const bool hasFailedAgain = run.asksAgain && (!result.Found || disc_.trackList()->lacksLookup);
    // A blank disc leads to the manual search first, which receives the failures itself. Forced
    // lookups get a message instead, since the user chose the source.
    if (!spec.Forced && shouldSearchManually()) {
        Q_EMIT manualSearchRequested(failures);
    } else if (hasFailedAgain || (spec.Forced && !result.Found)) {
        QString text =
            failures.isEmpty() ? "No metadata was found." : "The titles of this disc could not be looked up.";
        // Replaces the text above, because a provider that can't be asked says nothing about the
        // disc.
        if (!spec.Provider.IsEmpty() && !clMetaData::CanAsk(spec.Provider))
            text = "This version can't ask " + toQ(spec.Provider) + " for metadata.";
        if (!spec.BarCode.IsEmpty())   // shows whether it has a typing error
            text += " The bar code was " + toQ(spec.BarCode) + ".";
        // CD-Text is only suggested if the disc really has some, and only while there are no
        // titles that it would compete with.
        if (disc_.trackList()->isMetaBlank() &&
            !IsMetadataBlank(ReadCDTextTags(disc_.trackList()->discRecord())))
            text += QString(" To use the titles on the disc itself, choose %1.").arg(cdTextCommand);
        // Without titles, a rip that waited for them has not started.
        showResult(text + (shouldSearchManually() ? " Press Rip to rip the disc without titles."
                                                  : " The disc keeps what it had."));
    } else if (result.OnlyFilledGaps) {
        showResult(
            "The disc keeps its metadata, because a service could not be asked. Only missing fields were "
            "filled in.");
    } else if (isRefresh && !disc_.trackList()->isMetaBlank() && XRegistry::GetDWORD(alwaysReviewSetting)) {
        Q_EMIT reviewRequested();
    }
}

bool MetadataLookup::isReadingCache() const
{
    return currentRun_ && currentRun_->spec.Instant;
}

void MetadataLookup::cancel()
{
    // Setting only the event leaves the run current, so finish() still takes what was found, but
    // asks no further providers and records no failures. If nothing was found yet, the run ends
    // without a result.
    if (isReadingCache() || (currentRun_ && currentRun_->haveAnyMeta))
        currentRun_->abort.Set();
    else
        endLookup();
}

void MetadataLookup::discard()
{
    // The messages belong to the previous attempt and would otherwise remain beside the result of
    // the next one. There may be no disc.
    if (disc_.trackList()) {
        disc_.trackList()->coverFailure.Clear();
        disc_.trackList()->titlesFailure.Clear();
    }
    endLookup();
}

void MetadataLookup::endLookup()
{
    if (!currentRun_)
        return;
    // Clears currentRun_ before the signal, so that its receivers already see isRunning() as
    // false, and late callbacks of this run no longer match.
    std::exchange(currentRun_, nullptr)->abort.Set();
    Q_EMIT runningChanged();
}
