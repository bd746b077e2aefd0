#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/application.h"

// The Music Converter as a whole: its first window, and the commands of its File menu.
class ZKTAppDelegate : public ApplicationDelegate
{
public:
    // Paths and URLs are converted, or after --edit-tags given to the tag editor; without any the launcher
    // opens.
    void applicationDidFinishLaunching(const std::vector<std::string> &arguments) override;
    void fillFileMenu(QMenu *menu, ZKTPanelHostBase *host) override;
    void openPreferences(QWidget *parent) override;
    void returnToLauncher() override { showLauncher(); }

    static ZKTPanelHostBase *newLauncher();
    static void showLauncher();   // the one that is open, or a new one
    static ZKTPanelHostBase *newOrReusedWindow();
};

// What is dropped or handed over: files go to the pre-convert dialog, and with any folder among them the
// batch converter opens.
void openLocations(const XStrList &locations, ZKTPanelHostBase *host);
// Tells the user when it can't be started, and otherwise calls back.
void openRipper(QWidget *parent, const XStrList &arguments, std::function<void()> started = {});
