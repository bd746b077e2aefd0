#pragma once

#include "platform/descriptor_owners.h"
#include "ui/toolkit/application.h"

// Opens the windows of the ripper, and handles the commands that don't belong to a single window.
class CDRipperAppDelegate : public ApplicationDelegate
{
public:
    // The socket gets what further starts hand over: an activation token and the arguments.
    explicit CDRipperAppDelegate(clFD furtherStarts = {}) : furtherStarts_(std::move(furtherStarts)) {}

    void applicationDidFinishLaunching(const std::vector<std::string> &arguments) override;
    void applicationWillTerminate() override;
    void fillFileMenu(QMenu *menu, ZKTPanelHostBase *host) override;
    void openPreferences(QWidget *parent) override;

    // Shows what the arguments of a start ask for. The desktop passes the address of a disc, such as
    // "cdda://sr0/", when that is inserted.
    static void open(const std::vector<std::string> &arguments);
    static void onNewWindow();
    static void onMultiRip();
    // Starts a rip in the given window, or else in the first window that is not assigned to a drive. Opens a
    // window if there is none.
    static void onRipAudioCD(ZKTPanelHostBase *host);
    // Names the finished tracks of a rip during which the ripper was killed or the disk was disconnected, and
    // lists them in a window. Then calls the function.
    static void recoverInterruptedRips(std::function<void()> done = [] {});

private:
    void acceptFurtherStarts();

    clFD furtherStarts_;
};
