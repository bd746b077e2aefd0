#include "apps/ripper/windows/app_delegate.h"

#include "apps/ripper/windows/main_view.h"
#include "apps/ripper/windows/multi_rip.h"
#include "apps/ripper/windows/options/options.h"
#include "cdrip/encoding/rip_journal.h"
#include "ui/models/main_thread.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/menus.h"
#include "ui/toolkit/panel_host.h"

#include <QMenu>

static CDRipperMainView *asMainView(const std::shared_ptr<ZKTPanel> &panel)
{
    return dynamic_cast<CDRipperMainView *>(panel.get());
}

static CDRipperMainView *mainViewOf(const ZKTPanelHostBase *host)
{
    return asMainView(host->currentPanel());
}

// Names the finished tracks of a rip during which the ripper was killed, and lists them in a window.
static void recoverInterruptedRips()
{
    runInBackground([] {
        RunOnMainThreadAsync([files = RecoverInterruptedRips()] {
            if (files.IsEmpty())
                return;
            ZKTStatusLogContext log{.titleActionOverride = "Ripping"};
            for (const XStr &file : files)
                log.infos.push_back(
                    {QXConvertSource::withURL(file),
                     file,
                     {},
                     {L"The ripper was interrupted during this rip. The finished track was kept."}});
            ZKTPanelHostBase::newWindow()->setCurrentPanel(
                std::make_shared<ZKTStatusLogDialog>(std::move(log)));
        });
    });
}

void CDRipperAppDelegate::applicationDidFinishLaunching(const std::vector<std::string> &arguments)
{
    if (std::ranges::count(arguments, "--multirip") > 0)
        onMultiRip();
    else
        onNewWindow();
    showStoredStatusLog();
    recoverInterruptedRips();
}

void CDRipperAppDelegate::applicationWillTerminate()
{
    ZKTDriveListWatcher2::shutdown();
}

void CDRipperAppDelegate::fillFileMenu(QMenu *menu, ZKTPanelHostBase *host)
{
    QAction *const rip =
        menu->addAction("&Rip Audio CD", QKeySequence("Ctrl+R"), host, [host] { onRipAudioCD(host); });
    enableInMenu(menu, rip, [host] {
        const CDRipperMainView *const view = mainViewOf(host);
        return !view || !view->panelIsWorking();
    });
    menu->addSeparator();
    menu->addAction("&New Window", QKeySequence::New, host, onNewWindow);
    menu->addAction("&Multi Drive Ripping...", host, onMultiRip);
}

void CDRipperAppDelegate::openPreferences(QWidget *parent)
{
    showRipperOptions(parent, CDRipperProfile::currentProfile(), std::nullopt);
}

void CDRipperAppDelegate::onNewWindow()
{
    ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<CDRipperMainView>());
}

void CDRipperAppDelegate::onMultiRip()
{
    ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<CDRipperMultiRip>());
}

void CDRipperAppDelegate::onRipAudioCD(ZKTPanelHostBase *host)
{
    if (CDRipperMainView *const view = mainViewOf(host))
        return view->onBeginRip();
    for (ZKTPanelHostBase *other : ZKTPanelHostBase::allInstances()) {
        if (CDRipperMainView *const view = mainViewOf(other);
            view && view->session().fixedDrive().IsEmpty()) {
            other->bringToFront();
            return view->onBeginRip();
        }
    }
    // Another panel may cover the main view, such as the search for the titles of this disc.
    for (ZKTPanelHostBase *other : ZKTPanelHostBase::allInstances())
        if (CDRipperMainView *const view = asMainView(other->rootPanel());
            view && view->session().fixedDrive().IsEmpty())
            return other->bringToFront();
    onNewWindow();
}
