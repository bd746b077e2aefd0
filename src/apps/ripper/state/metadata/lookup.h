#pragma once

#include "apps/ripper/state/prompts.h"
#include "apps/ripper/state/shown_disc.h"

// The lookups of a window's disc. One at a time runs in the background, on a copy; what it finds is merged
// only into the disc that it was started for, and never over what the user has typed meanwhile.
class MetadataLookup : public QObject
{
    Q_OBJECT

public:
    // Settings: numbers under the default root.
    static constexpr const wchar_t *alwaysReviewSetting = L"Ripper-AlwaysReviewMeta";
    static constexpr const wchar_t *noManualSearchSetting = L"Ripper-NoDisplayManualSearch";

    MetadataLookup(ShownDisc &disc, const ProfileSettings &settings, RipperPrompts &prompts);
    ~MetadataLookup() override;

    void getMeta();   // for a new disc: the local sources, then the providers if need be
    void getMetaRefresh();
    void retrieveFrom(const XStr &provider, bool preferExisting);
    void cancel();   // keeps what has been found so far
    // Tells the user when it is switched off.
    bool requireInternet();

    bool isRunning() const { return running_ != nullptr; }
    const QString &progressText() const { return progressText_; }
    int progressPercent() const { return progressPercent_; }

Q_SIGNALS:
    void runningChanged();
    void progressChanged();
    void manualSearchWanted();
    void reviewWanted();

private:
    struct Run;

    void start(MetaLookupSpec spec);
    void finish(Run &run);
    void merge(Run &run);
    void followUp(const Run &run);   // with a search, a message or a review
    void drop();

    ShownDisc &disc_;
    const ProfileSettings &settings_;
    RipperPrompts &prompts_;
    std::shared_ptr<Run> running_;
    QString progressText_;
    int progressPercent_ = 0;
};
