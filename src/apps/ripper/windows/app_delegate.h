#pragma once

#include "ui/toolkit/application.h"

// Opens the ripper's windows, and answers the commands that belong to none of them.
class CDRipperAppDelegate : public ApplicationDelegate
{
public:
    void applicationDidFinishLaunching(const std::vector<std::string> &arguments) override;
    void applicationWillTerminate() override;
    void fillFileMenu(QMenu *menu, ZKTPanelHostBase *host) override;
    void openPreferences(QWidget *parent) override;

    static void onNewWindow();
    static void onMultiRip();
    // In this window, or else in the first that is not bound to a drive; without one, it opens a window.
    static void onRipAudioCD(ZKTPanelHostBase *host);
};
