#include "apps/ripper/state/metadata/lookup.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "core/settings/global_options.h"
#include "core/threads/events.h"
#include "core/threads/threads.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

struct MetadataLookup::Run {
    MetaLookupSpec spec;
    DiscMetadata initialMetadata;
    XEvent abort;
    std::atomic<bool> haveAnyMeta = false;

    // Only the lookup thread uses these until it has finished.
    MetaLookupResult result;
    DiscMetadata found;
    bool needsProviders = false;   // set if the local sources were not sufficient
};

MetadataLookup::MetadataLookup(ShownDisc &disc, const ProfileSettings &settings, RipperPrompts &prompts)
    : disc_(disc), settings_(settings), prompts_(prompts)
{
    connect(&disc, &ShownDisc::trackListChanged, this, &MetadataLookup::endLookup);
}

MetadataLookup::~MetadataLookup()
{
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
    disc_.stampCustomTags();
    start({.Instant = true});
}

void MetadataLookup::getMetaRefresh()
{
    start({.Forced = true});
}

void MetadataLookup::retrieveFrom(const XStr &provider, bool preferExisting)
{
    if (!clMetaData::IsOnlineProvider(provider) || requireInternet())
        start({.Provider = provider, .MergeMeta = true, .PreferExisting = preferExisting, .Forced = true});
}

void MetadataLookup::start(MetaLookupSpec spec)
{
    if (!disc_.trackList() || currentRun_)
        return;
    const auto run = currentRun_ = std::make_shared<Run>();
    run->spec = std::move(spec);
    run->spec.ProfileKey = settings_.profile().registryKey();
    run->initialMetadata = disc_.trackList()->metadata();
    run->abort.Open();
    progressText_.clear();
    progressPercent_ = 0;
    Q_EMIT progressChanged();
    Q_EMIT runningChanged();

    const auto onStatus = [this, run, post = MainThreadPoster(this)](const XStr &text, int percent) {
        post([this, run, text, percent] {
            if (run->abort.IsSet())
                return;
            progressText_ = toQ(text);
            progressPercent_ = percent;
            Q_EMIT progressChanged();
        });
    };
    runInBackground(this, [this, run, onStatus, copy = disc_.trackList()->copyForMetaOps(),
                           profile = settings_.profile().profileName()] {
        const bool isComplete = RunGuarded([&] {
            run->result =
                copy->getMetaWith(run->spec, {onStatus, [run] { run->haveAnyMeta = true; }}, &run->abort);
            copy->stampCustomMetaWithProfile(profile);
            run->needsProviders = run->spec.Instant && copy->shouldAutoGetMeta() &&
                                  (!run->result.WasFromCache || copy->isMetaBlank());
            run->found = copy->takeMetadata();
        });
        if (!isComplete) {   // without tags, there is nothing to merge
            run->result = {};
            run->needsProviders = false;
        }
        return [this, run] {
            if (run == currentRun_)
                finish(*run);
        };
    });
}

// Keeps the changes that the user has made since the lookup started.
void MetadataLookup::merge(Run &run)
{
    for (size_t index = 0; const STCDTrack *track : disc_.trackList()->trackRecords()) {
        track->MetaData.Read([&](const NTag &now) {
            const NTag found = run.found.Tracks[index];
            applyTagChanges(run.initialMetadata.Tracks[index], now, run.found.Tracks[index]);
            RemoveOtherSortNames(found, run.found.Tracks[index]);
        });
        ++index;
    }
    if (disc_.trackNumberOffset() != run.initialMetadata.TrackNumberOffset)
        run.found.TrackNumberOffset = disc_.trackNumberOffset();
    // Without its cover, the disc is looked up again when it is inserted the next time.
    const bool needsSaving = !run.spec.Instant && (run.spec.Forced || !run.result.LacksCover);
    disc_.replaceMetadata(std::move(run.found), needsSaving);
    if (run.result.LacksCover) {
        STErrorInfo info;
        info.Title = L"Metadata";
        info.Lines = run.result.Failures;
        info.Lines.InsertAt(0, L"The cover could not be fetched.");
        disc_.trackList()->statusInfos.push_back(std::move(info));
    }
}

void MetadataLookup::finish(Run &run)
{
    if (run.result.Found)
        merge(run);
    if (run.needsProviders && !run.abort.IsSet() && QXGlobalOptions::allowInternetAccess()) {
        currentRun_.reset();
        return start({});
    }
    endLookup();
    if (!run.spec.Instant)
        followUp(run);
}

bool MetadataLookup::shouldSearchManually() const
{
    return disc_.trackList()->isMetaBlank() && QXGlobalOptions::allowInternetAccess() &&
           !XRegistry::GetDWORD(noManualSearchSetting);
}

void MetadataLookup::followUp(const Run &run)
{
    const QString failures = toQ(run.result.Failures.Join(L"\n"));
    const auto showResult = [&](const char *text) {
        prompts_.showMessage(failures.isEmpty() ? text : text + ("\n\n" + failures), 0);
    };
    const bool isRefresh = run.spec.Forced && run.spec.Provider.IsEmpty();
    if (!run.spec.Forced) {
        if (shouldSearchManually())
            Q_EMIT manualSearchRequested(failures);
    } else if (!run.result.Found) {
        showResult(failures.isEmpty()
                       ? "No metadata was found. The disc keeps what it had."
                       : "The titles of this disc could not be looked up. It keeps what it had.");
    } else if (run.result.OnlyFilledGaps) {
        showResult(
            "The disc keeps its metadata, because a service could not be asked. Only missing fields were "
            "filled in.");
    } else if (isRefresh && !disc_.trackList()->isMetaBlank() && XRegistry::GetDWORD(alwaysReviewSetting)) {
        Q_EMIT reviewRequested();
    }
}

void MetadataLookup::cancel()
{
    if (currentRun_ && currentRun_->haveAnyMeta)
        currentRun_->abort.Set();
    else
        endLookup();
}

void MetadataLookup::endLookup()
{
    if (!currentRun_)
        return;
    std::exchange(currentRun_, nullptr)->abort.Set();
    Q_EMIT runningChanged();
}
