#pragma once

#include "ui/toolkit/application.h"

// Opens the windows of the ripper, and handles the commands that don't belong to a single window.
class CDRipperAppDelegate : public ApplicationDelegate
{
public:
    void applicationDidFinishLaunching(const std::vector<std::string> &arguments) override;
    void applicationWillTerminate() override;
    void fillFileMenu(QMenu *menu, ZKTPanelHostBase *host) override;
    void openPreferences(QWidget *parent) override;

    static void onNewWindow();
    static void onMultiRip();
    // Starts a rip in the given window, or else in the first window that is not assigned to a drive. Opens a
    // window if there is none.
    static void onRipAudioCD(ZKTPanelHostBase *host);
};
