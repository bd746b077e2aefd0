#include "apps/ripper/windows/app_delegate.h"

#include "apps/ripper/windows/main_view.h"
#include "apps/ripper/windows/multi_rip.h"
#include "apps/ripper/windows/options/options.h"
#include "cdrip/encoding/rip_journal.h"
#include "engine/batch.h"
#include "platform/single_process.h"
#include "ui/models/main_thread.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/menus.h"
#include "ui/toolkit/panel_host.h"

#include <QApplication>
#include <QMenu>
#include <QRegularExpression>
#include <QSocketNotifier>
#include <QUrl>

#include <ranges>

static CDRipperMainView *asMainView(const std::shared_ptr<ZKTPanel> &panel)
{
    return dynamic_cast<CDRipperMainView *>(panel.get());
}

static CDRipperMainView *mainViewOf(const ZKTPanelHostBase *host)
{
    return asMainView(host->currentPanel());
}

static void showRecoveredFiles(const RecoveredRips &rips)
{
    if (rips.Files.empty())
        return;
    ZKTStatusLogContext log{.titleActionOverride = "Ripping"};
    for (const auto &[file, fault] : rips.Files) {
        XStrList lines{L"This rip was interrupted. The finished track was kept."};
        if (!fault.IsEmpty())
            lines.InsertAt(0, fault);
        (fault.IsEmpty() ? log.infos : log.errors)
            .push_back({QXConvertSource::withURL(file), file, {}, lines});
    }
    if (auto &shown = log.errors.empty() ? log.infos : log.errors; rips.LackReplayGain)
        shown.insert(shown.begin(), {{}, {}, {}, {MissingReplayGainMessage}});
    storeStatusLog(log);   // the program may end before the user has seen it
    ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(std::move(log)));
}

void CDRipperAppDelegate::recoverInterruptedRips(std::function<void()> done)
{
    runInBackground([done = std::move(done)] {
        RecoveredRips recovered;
        RunGuarded([&] { recovered = RecoverInterruptedRips(); });
        RunOnMainThreadAsync([done, rips = std::move(recovered)] {
            for (const ZKTPanelHostBase *const window : ZKTPanelHostBase::allInstances())
                if (CDRipperMainView *const view = asMainView(window->rootPanel()))
                    view->session().addRecoveredFiles(rips);
            showRecoveredFiles(rips);
            done();
        });
    });
}

void CDRipperAppDelegate::applicationDidFinishLaunching(const std::vector<std::string> &arguments)
{
    open(arguments);
    showStoredStatusLog();
    recoverInterruptedRips();
    if (furtherStarts_.isOpen())
        acceptFurtherStarts();
}

void CDRipperAppDelegate::acceptFurtherStarts()
{
    auto *const notifier = new QSocketNotifier(furtherStarts_.fd(), QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, [this] {
        std::vector<std::string> start = TakeTextsOfStart(furtherStarts_);
        if (start.empty())
            return;
        // On Wayland, Qt uses this variable when it activates a window.
        if (QGuiApplication::platformName() == "wayland" && !start[0].empty())
            qputenv("XDG_ACTIVATION_TOKEN", QByteArray::fromStdString(start[0]));
        start.erase(start.begin());
        open(start);
        qunsetenv("XDG_ACTIVATION_TOKEN");   // it is valid only once
    });
    // While the last rips end, the next start opens windows of its own.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, notifier, [this, notifier] {
        notifier->setEnabled(false);
        furtherStarts_.close();
    });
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

// Returns the drive ("sr0") of an address such as "cdda://sr0/", "cdda:///dev/sr0" or
// ".../gvfs/cdda:host=sr0". Empty if it names none.
static std::string driveOf(const std::string &address)
{
    static const QRegularExpression drive("[/=](sr\\d+)(/|$)");
    return drive.match(QUrl::fromPercentEncoding(QByteArray::fromStdString(address)))
        .captured(1)
        .toStdString();
}

// Returns the window that uses the drive, or else one without a disc. Null if there is neither.
static ZKTPanelHostBase *findWindowFor(const std::string &drive)
{
    ZKTPanelHostBase *freeWindow = nullptr;
    for (ZKTPanelHostBase *const host : ZKTPanelHostBase::allInstances()) {
        CDRipperMainView *const view = asMainView(host->rootPanel());
        if (view && view->session().usesDrive(drive))
            return host;
        if (view && !freeWindow && view->session().isFree())
            freeWindow = host;
    }
    return freeWindow;
}

// Returns the window in which the user is typing, or null.
static QWidget *findTypedWindow()
{
    QWidget *const active = QApplication::activeWindow();
    const auto *const host = qobject_cast<const ZKTPanelHostBase *>(active);
    const CDRipperMainView *const view = host ? mainViewOf(host) : nullptr;
    return view && !view->isTyping() ? nullptr : active;
}

// A disc was inserted. Its window must not take the keys from a user who is typing in another one.
static void showDrive(const std::string &drive)
{
    QWidget *const typed = findTypedWindow();
    ZKTPanelHostBase *window = ZKTPanelHostBase::findHostOf<CDRipperMultiRip>();   // it lists the disc
    if (!window)
        window = findWindowFor(drive);
    if (!window) {
        window = ZKTPanelHostBase::newWindow();
        window->setAttribute(Qt::WA_ShowWithoutActivating, typed != nullptr);
        window->setCurrentPanel(std::make_shared<CDRipperMainView>());
    }
    CDRipperMainView *const view = asMainView(window->rootPanel());
    if (view)
        view->session().awaitDisc(drive);
    if (typed) {
        typed->raise();
        return QApplication::alert(window);
    }
    if (view)
        view->panelInitialFirstResponder()->setFocus();   // the user may be typing in another program
    window->bringToFront();
}

static bool canRip(const ZKTPanelHostBase *window)
{
    return asMainView(window->rootPanel()) ||
           dynamic_cast<CDRipperMultiRip *>(window->rootPanel().get()) != nullptr;
}

void CDRipperAppDelegate::open(const std::vector<std::string> &arguments)
{
    for (const std::string &argument : arguments)
        if (const std::string drive = driveOf(argument); !drive.empty())
            return showDrive(drive);
    if (std::ranges::count(arguments, "--multirip") > 0)
        onMultiRip();
    else if (std::ranges::none_of(ZKTPanelHostBase::allInstances(), canRip))
        onNewWindow();   // there is none, or only the log of an interrupted rip
    for (ZKTPanelHostBase *window : ZKTPanelHostBase::allInstances() | std::views::reverse)
        if (canRip(window))
            return window->bringToFront();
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
    if (asMainView(host->rootPanel()))   // the log covers it, for example; other windows have other discs
        return;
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
