#include "apps/ripper/state/metadata/lookup.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "core/settings/global_options.h"
#include "core/threads/events.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

struct MetadataLookup::Run {
    MetaLookupSpec spec;
    bool isRefresh = false;
    TrackTags tagsAtStart;
    CDDATrackList::Pointer copy;   // the lookup thread's until it has finished
    XEvent abort;
    std::atomic<bool> haveAnyMeta = false;
};

MetadataLookup::MetadataLookup(ShownDisc &disc, const ProfileSettings &settings, RipperPrompts &prompts)
    : disc_(disc), settings_(settings), prompts_(prompts)
{
    connect(&disc, &ShownDisc::trackListChanged, this, &MetadataLookup::drop);
}

MetadataLookup::~MetadataLookup()
{
    if (running_)
        running_->abort.Set();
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
    if (!disc_.trackList() || disc_.lookUpInstantly().WasFromCache)
        return;
    if (disc_.trackList()->shouldAutoGetMeta() && QXGlobalOptions::allowInternetAccess())
        start({}, false);
}

void MetadataLookup::getMetaRefresh()
{
    start({.Forced = true}, true);
}

void MetadataLookup::retrieveFrom(const XStr &provider, bool preferExisting)
{
    if (!clMetaData::IsOnlineProvider(provider) || requireInternet())
        start({.Provider = provider, .MergeMeta = true, .PreferExisting = preferExisting, .Forced = true},
              false);
}

void MetadataLookup::start(MetaLookupSpec spec, bool isRefresh)
{
    if (!disc_.trackList() || running_)
        return;
    const auto run = running_ = std::make_shared<Run>();
    run->spec = std::move(spec);
    run->spec.ProfileKey = settings_.profile().registryKey();
    run->isRefresh = isRefresh;
    run->copy = disc_.trackList()->copyForMetaOps();
    run->tagsAtStart = run->copy->metadata().Tracks;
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
    runInBackground(this, [this, run, onStatus] {
        const auto result =
            run->copy->getMetaWith(run->spec, {onStatus, [run] { run->haveAnyMeta = true; }}, &run->abort);
        return [this, run, result] {
            if (run == running_)
                finish(*run, result);
        };
    });
}

void MetadataLookup::finish(const Run &run, const MetaLookupResult &result)
{
    if (result.Found) {
        run.copy->stampCustomMetaWithProfile(settings_.profile().profileName());
        DiscMetadata found = run.copy->takeMetadata();
        for (size_t index = 0; index < found.Tracks.size(); ++index)
            disc_.trackList()->tracks()[index]->theTrack.MetaData.Read([&](const NTag &tagsNow) {
                carryOverChanges(run.tagsAtStart[index], tagsNow, found.Tracks[index]);
            });
        disc_.replaceMetadata(std::move(found));
    }
    drop();

    const bool isBlank = disc_.trackList()->isMetaBlank();
    if (!run.spec.Forced) {
        if (isBlank && QXGlobalOptions::allowInternetAccess() && !XRegistry::GetDWORD(noManualSearchSetting))
            Q_EMIT manualSearchWanted();
    } else if (!result.Found) {
        QStringList lines = {"No metadata was found. The disc keeps what it had."};
        if (!result.Failures.IsEmpty())
            lines << toQ(result.Failures.Join(L"\n"));
        prompts_.showMessage(lines.join("\n\n"), 0);
    } else if (run.isRefresh && !isBlank && XRegistry::GetDWORD(alwaysReviewSetting)) {
        Q_EMIT reviewWanted();
    }
}

void MetadataLookup::cancel()
{
    if (running_ && running_->haveAnyMeta)
        running_->abort.Set();
    else
        drop();
}

void MetadataLookup::drop()
{
    if (!running_)
        return;
    std::exchange(running_, nullptr)->abort.Set();
    Q_EMIT runningChanged();
}
