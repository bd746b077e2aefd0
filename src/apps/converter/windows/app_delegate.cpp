/*
 * Turns program arguments, menu commands and dropped locations into windows and panels. Locations
 * to convert go through openLocations, which checks them in the background and hands them to
 * showLocations on the main thread. From there, a folder among them leads to the batch converter,
 * while mere files pass a decoder check in showFiles and reach the pre-convert dialog. The panel
 * that was open before travels along as the invoker, so that a cancelled or refused opening can
 * return to it.
 */
#include "apps/converter/windows/app_delegate.h"

#include "apps/converter/state/ripper_program.h"
#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/conversion/context.h"
#include "apps/converter/windows/launcher/launcher.h"
#include "apps/converter/windows/options/config_window.h"
#include "conversion/disconnected_disks.h"
#include "core/application.h"
#include "core/files/files.h"
#include "core/files/packages.h"
#include "core/files/paths.h"
#include "engine/module_lookup.h"
#include "net/media_file.h"
#include "tags/playlists/playlist.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/panels/stored_log.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/message_panels.h"
#include "ui/toolkit/panel_host.h"

#include <QMenu>
#include <QTimer>

#include <map>

namespace
{

bool containsFolder(const XStrList &locations)
{
    return std::ranges::any_of(locations, [](const XStr &location) { return IsFolder(location); });
}

// Removes those that don't exist or can't be reached, and returns them with the reason.
XStrList removeUnreachable(XStrList &locations)
{
    // URLs are kept without a check. For the others, the error text is read right after the failed
    // FileExists, which it explains.
    XStrList reachable, unreachable;
    for (const XStr &location : locations)
        if (XMediaFile::IsURL(location) || FileExists(location))
            reachable.Add(location);
        else
            unreachable.Add(location + L": " + GetLastErrorText());
    locations = reachable;
    return unreachable;
}

// Shown while a slow disk or share delays the check whether the locations are files or folders.
class WaitingForFiles : public QXPleaseWaitDialog
{
public:
    explicit WaitingForFiles(PanelPtr invoker) : invoker(std::move(invoker))
    {
        setMessage("Waiting for the disk or share to answer...");
    }
    const PanelPtr invoker;

private:
    bool showCancel() const override { return true; }
    // Closes the window if there is no invoker.
    void onCancel() override { host()->panelBacktraceTo(invoker); }
};

// Files that no decoder reads are refused at once. Otherwise they would only fail after the user has chosen
// all settings, and perhaps agreed to replace files.
void showFiles(const XStrList &locations, ZKTPanelHostBase *host, const PanelPtr &invoker)
{
    XStrList accepted, refused, refusedTypes, emptyPlaylists;
    // One test per file type, not per file: "a.FLAC" and "b.flac" share the entry of their
    // lower-cased extension, so the decoder is looked up for the first, and the result holds for
    // the second.
    std::map<XStr, bool> hasDecoder;   // by file type
    clQxDecoder decoder;
    for (const XStr &location : withoutAccompanyingFiles(locations)) {
        bool isReadable = XMediaFile::IsURL(location);
        if (!isReadable && IsPlaylist(location)) {   // others were replaced by their songs
            emptyPlaylists.Add(GetFileName(location));
            continue;
        }
        if (!isReadable) {
            const auto [type, isNew] = hasDecoder.try_emplace(GetFileExtension(location).Lower());
            if (isNew)
                type->second = LoadDecoderForFile(location, decoder, {});
            isReadable = type->second;
        }
        if (isReadable)
            accepted.Add(location);
        else
            refused.Add(GetFileName(location));
    }
    for (const auto &[type, isReadable] : hasDecoder)
        if (!isReadable)
            refusedTypes.Add(L"'" + type + L"'");
    // With nothing left to convert, the window returns to the invoker or, without one, to the
    // launcher. Otherwise the waiting panel would stay.
    if (!accepted.IsEmpty())
        QXConvertContext::preConvertFrom(sourcesFromLocations(accepted), host, invoker);
    else
        host->setCurrentPanel(invoker ? invoker : std::make_shared<ZKTStartupDialog>());
    if (!refused.IsEmpty())
        tell(host, toQ(L"Missing decoder for file type " + refusedTypes.Join(L", ") + L"."),
             firstLines(refused));
    if (!emptyPlaylists.IsEmpty())
        tell(host, "No songs were found in the playlist.", firstLines(emptyPlaylists));
}

// Folders and files go into the batch converter together. Addresses are kept apart and get a
// window of their own, so an album folder and a URL open two windows.
void showLocations(const XStrList &locations, bool hasFolders, ZKTPanelHostBase *host,
                   const PanelPtr &invoker)
{
    if (!hasFolders)
        return showFiles(locations, host, invoker);
    XStrList inFolders, addresses;
    for (const XStr &location : locations)
        (XMediaFile::IsURL(location) ? addresses : inFolders).Add(location);
    ZKTBatchConvertDialog::startIn(host, inFolders);
    if (!addresses.IsEmpty())
        QXConvertContext::preConvertFrom(sourcesFromLocations(addresses), ZKTPanelHostBase::newWindow(), {});
}

void batchConvertChosenFolders(QWidget *parent)
{
    chooseFolders(parent, {"Batch Convert", GetKnownFolder(KnownFolder::Music)}, [](const XStrList &folders) {
        if (folders.IsEmpty())
            return;
        // An open batch converter gets the folders like a drop, so that it can ask what to do with
        // those that are checked already.
        ZKTPanelHostBase *const host = ZKTPanelHostBase::findHostOf<ZKTBatchConvertDialog>();
        if (!host)
            return ZKTBatchConvertDialog::startIn(ZKTAppDelegate::newOrReusedWindow(), folders);
        host->currentPanel()->panelDrop(folders);
        host->bringToFront();
    });
}

}   // namespace

void ZKTAppDelegate::applicationDidFinishLaunching(const std::vector<std::string> &arguments)
{
    XStrList locations;
    bool editsTags = false;
    for (const std::string &argument : arguments) {
        editsTags = editsTags || argument == "--edit-tags";
        const XStr location = locationFromArgument(argument.c_str());
        // A leading dash marks an option, unless a file of that name exists: "-intro.wav" is
        // opened if it is there, while "--edit-tags" is no location. Folders that are packages are
        // skipped too.
        const bool isOption = argument.empty() || (argument.starts_with('-') && !FileExists(location));
        if (!isOption && !(IsPackage(location) && IsFolder(location)))
            locations.Add(location);
    }
    if (locations.IsEmpty()) {
        newLauncher();
    } else if (editsTags) {
        ZKTEditTags::beginWithFiles(locations);
    } else {
        openLocations(locations, ZKTPanelHostBase::newWindow());
    }
    // A disk may have been connected again while the program was not running, so this can't wait
    // for mountedDisksChanged.
    runInBackground(DeleteFilesOnReconnectedDisks);
    showStoredStatusLog(QXConvertContext::convertAgain);
}

void ZKTAppDelegate::mountedDisksChanged()
{
    runInBackground(DeleteFilesOnReconnectedDisks);
}

void ZKTAppDelegate::fillFileMenu(QMenu *menu, ZKTPanelHostBase *host)
{
    // The host is the context of each action, so Qt drops the connection when the window is
    // destroyed, and no command uses it afterwards.
    const auto add = [&](const char *text, const QKeySequence &keys, std::function<void()> command) {
        menu->addAction(text, keys, host, std::move(command));
    };
    add("&New Window", QKeySequence("Ctrl+Shift+N"), newLauncher);
    add("Show &Launcher", QKeySequence("Ctrl+L"), showLauncher);
    menu->addSeparator();
    add("&Open Files...", QKeySequence::Open, [host] { QXConvertContext::startOpenFileDialog(host); });
    add("&Batch Convert", QKeySequence("Ctrl+B"),
        [] { ZKTBatchConvertDialog::startIn(newOrReusedWindow()); });
    add("Batch Convert &Folders...", QKeySequence("Ctrl+Shift+O"),
        [host] { batchConvertChosenFolders(host); });
    menu->addSeparator();
    add("&Rip Audio CD", {}, [host] { openRipper(host, {}); });
    add("Rip with &Several Drives", {}, [host] { openRipper(host, {L"--multirip"}); });
}

void ZKTAppDelegate::openPreferences(QWidget *parent)
{
    runSheet(new ZKTConfigPanel, parent);
}

ZKTPanelHostBase *ZKTAppDelegate::newLauncher()
{
    ZKTPanelHostBase *const host = ZKTPanelHostBase::newWindow();
    host->setCurrentPanel(std::make_shared<ZKTStartupDialog>());
    return host;
}

void ZKTAppDelegate::showLauncher()
{
    ZKTPanelHostBase *const host = ZKTPanelHostBase::findLauncher();
    (host ? host : newLauncher())->bringToFront();
}

ZKTPanelHostBase *ZKTAppDelegate::newOrReusedWindow()
{
    // The launcher's panel is still in the window that is returned, until the caller sets another.
    ZKTPanelHostBase *const host = ZKTPanelHostBase::findLauncher();
    if (!host)
        return ZKTPanelHostBase::newWindow();
    host->bringToFront();
    return host;
}

void openLocations(const XStrList &locations, ZKTPanelHostBase *host)
{
    constexpr int waitPanelDelayMs = 400;
    // Serves for comparison and is not dereferenced, so it may outlive the panel. Null means a
    // window without a panel.
    const ZKTPanel *const before = host->currentPanel().get();
    auto *const waitPanelTimer = new QTimer(host);
    QObject::connect(waitPanelTimer, &QTimer::timeout, host, [=] {
        // Stopped by hand, as a QTimer repeats by default. The inactive timer also tells the
        // callback below that the delay is over.
        waitPanelTimer->stop();
        if (host->currentPanel().get() == before)
            host->setCurrentPanel(std::make_shared<WaitingForFiles>(host->currentPanel()));
    });
    waitPanelTimer->start(waitPanelDelayMs);
    runInBackground(host, [=, locations = locations]() mutable -> std::function<void()> {
        locations = withSongsOfPlaylists(locations);
        const XStrList unreachable = removeUnreachable(locations);
        // containsFolder runs here, still in the background, since a capture is evaluated when the
        // lambda is created. In the body, it could block the window.
        return [=, hasFolders = containsFolder(locations)] {
            const bool hadToWait = !waitPanelTimer->isActive();
            delete waitPanelTimer;
            const PanelPtr current = host->currentPanel();
            const auto waiting = std::dynamic_pointer_cast<WaitingForFiles>(current);
            // If the answer comes after 250 ms, the timer still runs, and the panel must be the
            // same as before. After 900 ms, the waiting panel must be there, or else the result is
            // dropped.
            if (hadToWait ? !waiting : current.get() != before)
                return;   // the user has cancelled, or opened another panel in the meantime
            if (!before)
                host->suppressReturnToLauncher = hasFolders;
            // Passes on the panel behind the waiting one, so that nothing returns to the waiting
            // panel later.
            showLocations(locations, hasFolders, host, waiting ? waiting->invoker : current);
            if (!unreachable.IsEmpty())
                tell(host, "These files or folders can't be opened.", firstLines(unreachable));
        };
    });
}

void openRipper(QWidget *parent, const XStrList &arguments, std::function<void()> started)
{
    runInBackground(parent, [=]() -> std::function<void()> {
        const XStr problem = startRipper(findRipper(), arguments);
        if (problem.IsEmpty())
            return started;
        return [parent, text = toQ(problem)] {
            // Splits at the first blank line: "Vellumsong CD Ripper not installed." becomes the
            // headline, and what follows the details.
            tell(parent, text.section("\n\n", 0, 0), text.section("\n\n", 1));
        };
    });
}
