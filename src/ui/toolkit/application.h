#pragma once

#include <QIcon>
#include <QString>

#include <functional>
#include <memory>

class QMenu;
class ZKTPanelHostBase;

// What an application provides to the toolkit. There is one instance at a time, which host windows get from
// instance().
class ApplicationDelegate
{
public:
    ApplicationDelegate();
    virtual ~ApplicationDelegate();
    static ApplicationDelegate *instance();   // null in tests that need none

    // Opens the first window. The arguments are those of the command line, as bytes, without the program's
    // name.
    virtual void applicationDidFinishLaunching(const std::vector<std::string> &) {}
    virtual void applicationWillTerminate() {}   // after all windows have closed
    virtual void mountedDisksChanged() {}        // one was connected or removed

    // Returns the application's name, " - " and the panel's name, unless that contains the product's name
    // itself.
    virtual QString windowTitleFromPanel(const QString &panelName) const;
    // Adds items to the File menu of a new host, above Close and Quit. The toolkit fills the menus Edit and
    // Help.
    virtual void fillFileMenu(QMenu *, ZKTPanelHostBase *) {}
    // "Preferences" in a window whose panel has none of its own.
    virtual void openPreferences(QWidget *) {}
    // Called after a host has closed, unless it was a launcher or set suppressReturnToLauncher.
    virtual void returnToLauncher() {}
};

// Runs a program with windows, after PrepareWindowProcess: sets up Qt and the style, checks the support
// folder, and runs the event loop until the last window has closed. Returns the exit status.
int runApplication(int argc, char **argv, const QString &desktopFileName, QIcon (*applicationIcon)(),
                   const std::function<std::unique_ptr<ApplicationDelegate>()> &makeDelegate);

// Gives an existing QApplication the style, the palette and the behaviour of the mouse wheel; runApplication
// does that itself.
void applyTheme();
// Remembers the disks that are mounted while the application runs, so that nothing is written to their mount
// points after they were removed; runApplication calls it.
void noticeMountedDisks();
// Returns false if a panel refuses to close, for example because of unsaved changes. Its window is then in
// front, with the panel's question, and tryAgain is called if it closes after that. Panels that are working
// are not asked.
bool canCloseHosts(const QList<ZKTPanelHostBase *> &hosts, const std::function<void()> &tryAgain);
bool canCloseAllHosts(const std::function<void()> &tryAgain = {});
// Closes every window. If one of them is working or has unsaved changes, the user is asked first.
void quitApplication();

// Called by hosts: shows the launcher again, or quits the application after its last window has closed.
void onWindowClosed(bool returnsToLauncher);
