#pragma once

#include "apps/converter/state/conversion/setup.h"
#include "apps/converter/state/conversion/source_changes.h"
#include "ui/models/background_task.h"
#include "ui/toolkit/panel.h"

#include <QTimer>

class EncoderPageHost;
class ProfilePicker;
class QPushButton;
class ZKTDSPListPane;
class ZKTOutputLocationPickerV2;

// Lets the user choose the format with its settings, the effects and the destination of a conversion. The
// dialog edits the active profile, and saves it when the user switches profiles or leaves the dialog.
class ZKTPreConvertDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTPreConvertDialog(std::unique_ptr<ConversionSetup> setup, PanelPtr invoker);
    const PanelPtr &invoker() const { return invoker_; }
    void onConversionStarted();

    QString panelHelpURL() const override { return "converting"; }
    QString panelSizeClass() const override { return "Converter Setup"; }
    QSize panelMinSize() const override { return {680, 460}; }
    QSize panelPreferredSize() const override { return {760, 600}; }
    bool panelAllowsOpenFileMenu() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelBeforeBacktraceFrom(ZKTPanel *) override;
    void panelWillClose() override;
    void panelCancel() override;
    bool panelCanConfigure() const override { return true; }
    void panelConfigure() override;

private:
    QLayout *makeHeading();
    QWidget *makeSettings();
    QWidget *makeFooter();

    void showProfile();
    void saveProfile();
    void chooseProfile(const XStr &name);
    void createProfile();
    void deleteProfile();
    void onOutputChanged(bool changesNames);
    void refreshFileCount();
    void convert();
    bool areTagsSaved();
    void findOtherDisk();
    void confirmSourceChange(const XStr &rootOnOtherDisk, std::function<void()> confirmed);
    void checkDestinations();
    void confirmDeletedSources(const std::set<XStr> &deleted, std::function<void()> confirmed);
    void confirmFinishedSources(const std::vector<QXConvertSource> &elsewhere,
                                std::function<void()> confirmed);
    void confirmEarlierSettings(const std::vector<QXConvertSource> &finished, bool lackReplayGain,
                                std::function<void()> confirmed);
    void offerFinishedSources(const std::vector<QXConvertSource> &finished, const QString &question,
                              const QString &explanation, bool convertsByDefault,
                              std::function<void()> confirmed);
    void resetConvertButton();

    const std::unique_ptr<ConversionSetup> setup_;
    const PanelPtr invoker_;
    ProfilePicker *picker_ = nullptr;
    QPushButton *listFiles_ = nullptr;
    EncoderPageHost *encoderPage_ = nullptr;
    ZKTDSPListPane *effects_ = nullptr;
    ZKTOutputLocationPickerV2 *location_ = nullptr;
    QPushButton *convert_ = nullptr;
    std::optional<ZKTFileNaming> naming_;           // the naming for which the user typed destinations
    std::vector<SourceChange> keptSourceChanges_;   // were not chosen here, but for an earlier conversion
    XStr confirmedRoot_;                            // on another disk than the songs
    bool isWaitingForTags_ = false;                 // while a tag editor saves them
    bool hasReturned_ = false;                      // from a question or a list, so time has passed
    BackgroundTask destinationCheck_;
    QTimer slowDisk_;   // runs out if the disk has to wake up during the check
};
