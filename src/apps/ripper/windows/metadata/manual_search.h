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

// Lets the user search for a disc's release by artist and album, look at its tracks, and take its metadata.
class CDRipperMetaManualSearch : public ZKTPanel
{
public:
    // The settings key is that of the ripper profile, whose rules apply.
    CDRipperMetaManualSearch(DiscRecord disc, DiscMetadata metadata, XStr profileKey);

    // Takes the place of the host's panel, and brings that back before it calls the handler. The handler is
    // called once, also when the window closes; with 1 when a release was applied to `metadata`.
    void beginIn(ZKTPanelHostBase *host, std::function<void(int result)> handler);
    const DiscMetadata &metadata() const { return metadata_; }

    QString panelName() const override { return "Search for Metadata"; }
    QString panelHelpURL() const override { return "metadata"; }
    QSize panelMinSize() const override { return {860, 480}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override { finish(0); }
    void panelWillClose() override;

private:
    QWidget *makeResultList();
    QWidget *makeFooter();
    void search();
    void showMatches(const std::vector<ReleaseMatch> &matches);
    void loadSelectedRelease();
    void showRelease(const std::optional<Release> &release);
    void apply();
    void finish(int result);

    // One request runs at a time: a new one aborts the last, whose outcome is then dropped.
    template <class Request, class Handler>
    void startRequest(const QString &status, Request request, Handler handle);
    void endRequest(const QString &failure = {});

    const DiscRecord disc_;
    DiscMetadata metadata_;
    const XStr profileKey_;
    PanelPtr previousPanel_;
    std::function<void(int)> handler_;

    std::vector<ReleaseMatch> matches_;   // in the order of the list
    std::optional<Release> release_;      // of the selected match
    XMem cover_;
    bool isLoadingCover_ = false;
    bool appliesAfterCover_ = false;
    QString summary_;

    AlbumSearchBar *bar_;
    QStandardItemModel *results_;
    ZKTTableView *resultList_;
    ReleasePreview *preview_;
    QProgressBar *progress_;
    Label *status_;
    QPushButton *apply_;

    int requestNumber_ = 0;
    KL::thread thread_{"Release search", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
