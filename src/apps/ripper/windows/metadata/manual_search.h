#pragma once

#include "core/threads/threads.h"
#include "metadata/providers/musicbrainz.h"
#include "ui/toolkit/panel.h"

#include <functional>

class AlbumSearchBar;
class Label;
class QProgressBar;
class QPushButton;
class QStandardItemModel;
class ReleasePreview;
class ZKTTableView;

// Lets the user search for the release of a disc by artist and album, view its tracks, and use its metadata.
class CDRipperMetaManualSearch : public ZKTPanel
{
public:
    // profileKey is the settings key of the ripper profile, whose options for metadata apply.
    CDRipperMetaManualSearch(DiscRecord disc, DiscMetadata metadata, XStr profileKey);

    enum Result { Cancelled, ReleaseApplied, DiscTitlesWanted };   // applied to the metadata

    // Replaces the current panel of the host, and restores it before calling the handler with a Result. The
    // handler is called exactly once, even if the window closes.
    void beginIn(ZKTPanelHostBase *host, std::function<void(int result)> handler);
    // Says why the search was opened after a lookup; shown until the first search.
    void showLookupResult(const QString &failures);
    const DiscMetadata &metadata() const { return metadata_; }
    // As typed for the search, before the user tried fewer words.
    XStr artist() const;
    XStr album() const;

    QString panelName() const override { return "Search for Metadata"; }
    QString panelHelpURL() const override { return "metadata"; }
    QSize panelMinSize() const override { return {860, 480}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override { finish(Cancelled); }
    void panelWillClose() override;

private:
    QWidget *makeResultList();
    QWidget *makeFooter();
    bool hasDiscTitles() const;
    void search();
    void showMatches(const std::vector<ReleaseMatch> &matches);
    void loadSelectedRelease();
    void selectClosestMedium();
    bool showLoaded(const ReleaseMatch &match);   // returns false if its tracks are not loaded
    void apply();
    void finish(int result);

    // Only one request runs at a time. A new request aborts the previous one, and the result of that is
    // discarded.
    template <class Request, class Handler>
    void startRequest(const QString &status, Request request, Handler handle);
    void endRequest(const QString &failure = {});

    const DiscRecord disc_;
    DiscMetadata metadata_;
    const XStr profileKey_;
    PanelPtr previousPanel_;
    std::function<void(int)> handler_;

    std::vector<ReleaseMatch> matches_;   // in the order of the list
    std::vector<Release> media_;          // the fitting media of the release that was loaded last
    XStr mediaId_;                        // the id of that release in matches_
    std::optional<Release> release_;      // the release of the selected match
    XMem cover_;
    bool isPreselected_ = false;   // the selected match was not chosen by the user
    bool isLoadingCover_ = false;
    bool applyWhenLoaded_ = false;
    QString summary_;
    QString nextSteps_;   // for a user who did not open this panel

    XStr searchedArtist_, searchedAlbum_;
    AlbumSearchBar *bar_;
    QStandardItemModel *resultModel_;
    ZKTTableView *resultList_;
    ReleasePreview *preview_;
    QProgressBar *progress_;
    Label *status_;
    QPushButton *useDiscTitles_, *apply_;

    int requestNumber_ = 0;
    KL::thread thread_{"Release search", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
