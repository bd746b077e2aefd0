#pragma once

#include "apps/ripper/state/prompts.h"
#include "apps/ripper/state/shown_disc.h"

// Looks up the metadata of a window's disc. Only one lookup runs at a time, in the background and on a copy
// of the disc model. Its result is discarded if another disc is shown by then, and it does not replace what
// the user has edited in the meantime. If the cover takes longer than the titles, those are shown first.
class MetadataLookup : public QObject
{
    Q_OBJECT

public:
    // Names of settings. The values are numbers under the default key.
    static constexpr const wchar_t *alwaysReviewSetting = L"Ripper-AlwaysReviewMeta";
    static constexpr const wchar_t *noManualSearchSetting = L"Ripper-NoDisplayManualSearch";
    // For messages: by default, lookups don't use the titles that a disc itself has.
    static constexpr const char *cdTextCommand =
        "Retrieve Metadata From > CD-Text in the menu next to Options";

    MetadataLookup(ShownDisc &disc, const ProfileSettings &settings, RipperPrompts &prompts);
    ~MetadataLookup() override;

    void getMeta();   // for a new disc: uses local sources first, and then online providers if necessary
    void getMetaRefresh();
    void getBetterTitles();   // asks all providers again, but keeps what the user has edited
    // The bar code is for the provider that searches for it. If it is empty, that uses the one of the disc.
    void retrieveFrom(const XStr &provider, bool preferExisting, const XStr &barCode = {});
    const XStr &typedBarCode() const { return typedBarCode_; }   // the last one for this disc
    // Keeps the metadata that was already found. Those in the cache are still read: a rip would replace them.
    void cancel();
    // Ends the lookup without a result. Call it before the shown titles are replaced by others, to which its
    // result, or a missing cover, would not belong.
    void discard();
    // Returns whether internet access is allowed. If not, the user gets a message.
    bool requireInternet();

    bool shouldSearchManually() const;   // the titles are unknown, and the user wants to search for them
    bool isRunning() const { return currentRun_ != nullptr; }
    bool isFindingTitles() const;   // false while only the cover is missing
    bool isReadingCache() const;    // of a new disc, which can take some time on a slow disk
    const QString &progressText() const { return progressText_; }
    int progressPercent() const { return progressPercent_; }

Q_SIGNALS:
    void runningChanged();   // isRunning or isFindingTitles has changed
    void progressChanged();
    void manualSearchRequested(const QString &failures);   // lists the providers that could not be asked
    void reviewRequested();

private:
    struct Answer;
    struct Run;

    void start(MetaLookupSpec spec, bool asksAgain = false);
    void showTitles(Run &run, Answer &titles);
    void finish(Run &run);
    void merge(const Run &run, Answer &answer);
    // Opens a search or a review, or shows a message.
    void followUp(const Run &run, const MetaLookupResult &result);
    void endLookup();

    ShownDisc &disc_;
    const ProfileSettings &settings_;
    RipperPrompts &prompts_;
    std::shared_ptr<Run> currentRun_;
    XStr typedBarCode_;
    QString progressText_;
    int progressPercent_ = 0;
};
