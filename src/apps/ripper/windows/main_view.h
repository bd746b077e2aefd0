#pragma once

#include "apps/ripper/state/session.h"
#include "ui/toolkit/panel.h"

class CDRipperAlbumArtHandler;
class CDRipperReviewMeta;
class FieldList;
class MainToolbar;
class MetadataBoxes;
class QLabel;
class QMenu;
class QPushButton;
class SettingsPane;
class TrackListView;
struct ZKTStatusLogContext;

// The panel of the main window. It arranges the parts of the window, and opens the sheets and panels that the
// commands and the session request.
class CDRipperMainView : public ZKTPanel, private RipperPrompts
{
    Q_OBJECT

public:
    explicit CDRipperMainView(XStr fixedDrive = {});
    ~CDRipperMainView() override;

    RipperSession &session() { return session_; }
    void onBeginRip();   // rips the checked tracks
    void onRipAsOne();
    void onReviewMetadata();
    // The failures are those of the lookup that has found nothing, if the search follows one.
    void onManualSearch(const std::optional<QString> &failures = std::nullopt);
    void onShowErrorsInfo();
    void onPasteMetadata();
    void onClearMetadata();
    bool isTyping() const;

    QString panelName() const override;
    QString panelHelpURL() const override { return "ripping"; }
    QString panelSizeClass() const override { return "CD Ripper"; }
    QSize panelMinSize() const override { return {1000, 520}; }
    QSize panelPreferredSize() const override { return {1280, 730}; }
    bool panelIsRoot() const override { return true; }
    bool panelIsWorking() const override { return session_.isLocked(); }
    QWidget *panelInitialFirstResponder() override;
    void panelWillClose() override;
    void panelCancel() override { session_.cancelLookup(); }
    void panelDidBecomeVisible() override;
    void panelBeforeBacktraceFrom(ZKTPanel *panel) override;
    void panelWindowDidBecomeKey() override;
    void panelWindowDidResignKey() override { session_.disc.saveMeta(); }
    bool panelCanConfigure() const override { return true; }
    bool panelAllowsPreferences() const override { return session_.canShowOptions(); }
    void panelConfigure() override;

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    void showMessage(const QString &message, int autoDismissSeconds) override;
    void showDiscMessage(const QString &message) override;
    void showDiscNote(const QString &message) override { showNote(message, true); }
    void notifyIfAway(const QString &message) override;
    void recoverInterruptedRips(std::function<void()> done) override;
    void askAboutExistingFiles(const std::shared_ptr<ZKTCheckFilenamesState> &state,
                               std::function<void(bool)> done) override;
    void showStatusLog(const CDDATrackList &disc, bool isEjected) override;
    bool isEditing() const override;

    void openStatusLog(const CDDATrackList &disc, ZKTStatusLogContext context, bool isEjected);
    QWidget *makeDiscPane();
    QWidget *makeNote(const char *name, QWidget *text, QPushButton *button = nullptr);
    QWidget *makeSearchNote();
    QWidget *makeBetterTitlesNote();
    QWidget *makeOldTagsNote();
    QWidget *makeRemainingFilesNote();
    QWidget *makeMessageNote();
    QWidget *makeSidePane();
    void connectCommands();
    void fillMenu(QMenu &menu);
    void addAfterRippingMenu(QMenu &menu);
    void commitEdits();
    void confirmRip(const std::vector<size_t> &tracks);   // all commands that rip call this
    void beginRip(const std::vector<size_t> &tracks);
    void confirmYears(const std::vector<size_t> &tracks, std::function<void()> confirmed);
    void confirmPartialValues(const std::vector<size_t> &tracks, std::function<void()> confirmed);
    void confirmFolder(std::function<void()> confirmed);
    bool hasSheet() const;             // whether a dialog is open above the window
    bool isInFront() const;            // whether the window shows this panel, without a sheet on top
    bool wouldSheetTakeKeys() const;   // there, or from a user who is typing here
    void showNote(const QString &message, bool isAboutDisc);
    bool isSearchRequested() const;
    void openRequestedSearch();
    void refreshSearchNote();
    bool isDiscPanelOpen() const;
    void onTrackListChanged();
    void commitReview();
    void refresh();

    RipperSession session_;
    MainToolbar *toolbar_;
    CDRipperAlbumArtHandler *albumArt_;
    MetadataBoxes *boxes_;
    TrackListView *tracks_;
    SettingsPane *settings_;
    FieldList *fields_;
    QPointer<CDRipperReviewMeta> review_;
    QPointer<ZKTPanel> discPanel_;   // a panel for the current disc that is shown instead of this one
    // The disc for which no titles were found, until the search for it opens or the disc is ripped.
    std::weak_ptr<CDDATrackList> discToSearch_;
    QString searchFailures_;
    QWidget *searchNote_;
    QLabel *message_;
    bool isMessageAboutDisc_ = false;
    bool hasTyped_ = false;   // since the disc was inserted, or since a rip or a lookup was requested
};

// Call this after the user has edited the list of naming patterns.
void RefreshNamingInAllMainViews();
