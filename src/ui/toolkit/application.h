#pragma once

#include <QIcon>
#include <QString>

#include <functional>
#include <memory>

class QMenu;
class ZKTPanelHostBase;

// What the toolkit asks of an application. There is one at a time; hosts find it by themselves.
class ApplicationDelegate
{
public:
    ApplicationDelegate();
    virtual ~ApplicationDelegate();
    static ApplicationDelegate *instance();   // null in tests that need none

    // Opens the first window. The arguments are those of the command line, as bytes, without the program.
    virtual void applicationDidFinishLaunching(const std::vector<std::string> &) {}
    virtual void applicationWillTerminate() {}   // all windows are gone

    // The application's name, " - " and the panel's, unless that names the product itself.
    virtual QString windowTitleFromPanel(const QString &panelName) const;
    // Adds to the File menu of a new host, above Close and Quit. Edit and Help are the toolkit's.
    virtual void fillFileMenu(QMenu *, ZKTPanelHostBase *) {}
    // "Preferences" in a window whose panel has none of its own.
    virtual void openPreferences(QWidget *) {}
    // After a host has closed that was no launcher and did not suppress the return to one.
    virtual void returnToLauncher() {}
};

// The whole life of a window program, behind PrepareWindowProcess: Qt, the style, the check of the support
// folder, the event loop. It ends when the last window has closed. Returns the exit status.
int runApplication(int argc, char **argv, const QString &desktopFileName, QIcon (*applicationIcon)(),
                   const std::function<std::unique_ptr<ApplicationDelegate>()> &makeDelegate);

// Gives an existing QApplication the style and the palette; runApplication does that itself.
void applyTheme();
// Closes every window, after asking when one of them is working.
void quitApplication();

// For hosts: brings the launcher back, or ends the application with its last window.
void windowHasClosed(bool returnsToLauncher);
