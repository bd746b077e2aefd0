#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/application.h"

// Opens the first window of the Music Converter, and provides the commands of its File menu.
class ZKTAppDelegate : public ApplicationDelegate
{
public:
    // Paths and URLs among the arguments are opened for conversion or, with --edit-tags, in the tag editor.
    // Without any, the launcher opens.
    void applicationDidFinishLaunching(const std::vector<std::string> &arguments) override;
    void mountedDisksChanged() override;   // deletes what a conversion could not finish on a disk
    void fillFileMenu(QMenu *menu, ZKTPanelHostBase *host) override;
    void openPreferences(QWidget *parent) override;
    void returnToLauncher() override { showLauncher(); }

    static ZKTPanelHostBase *newLauncher();
    static void showLauncher();   // brings the open launcher to the front, or opens a new one
    static ZKTPanelHostBase *newOrReusedWindow();
};

// Opens locations that were dropped on a window or given as arguments. Files are shown in the pre-convert
// dialog. If there is any folder among them, the batch converter opens.
void openLocations(const XStrList &locations, ZKTPanelHostBase *host);
// Starts the CD ripper. Calls back on success, and otherwise shows the reason to the user.
void openRipper(QWidget *parent, const XStrList &arguments, std::function<void()> started = {});
