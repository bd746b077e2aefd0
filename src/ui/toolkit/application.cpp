#include "ui/toolkit/application.h"

#include "core/app_log.h"
#include "core/application.h"
#include "core/files/mount_points.h"
#include "core/settings/settings_file.h"
#include "core/threads/events.h"
#include "platform/color_scheme.h"
#include "platform/descriptor_owners.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/accessible_views.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/style.h"
#include "ui/toolkit/theme.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QScrollArea>
#include <QSessionManager>
#include <QSlider>
#include <QSocketNotifier>
#include <QToolTip>

#include <cerrno>
#include <chrono>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

namespace
{

ApplicationDelegate *currentDelegate;
bool isQuitting = false;

void setPalettes(bool dark)
{
    QApplication::setPalette(standardPalette(dark));
    QToolTip::setPalette(standardPalette(dark));
}

// Checks for a change of the colour scheme, since Qt asks the portal only once, at its start.
void updateColorScheme(Qt::ApplicationState state)
{
    if (state != Qt::ApplicationActive)
        return;
    runInBackground(qApp, []() -> std::function<void()> {
        return [dark = PrefersDarkColors()] {
            if (dark && *dark != isDark(QApplication::palette()))
                setPalettes(*dark);
        };
    });
}

// A thread that waits for an unresponsive network share can't be stopped, and would keep the process running
// for ever. The limit is longer than the minute that a drive may spend on damaged frames, since the finished
// tracks get their names only after that.
void forceExitAfterTimeout()
{
    constexpr std::chrono::seconds limit(75);
    static std::once_flag once;
    std::call_once(once, [limit] {
        std::thread([limit] {
            std::this_thread::sleep_for(limit);
            _exit(EXIT_SUCCESS);
        }).detach();
    });
}

void closeAllHosts()
{
    forceExitAfterTimeout();
    isQuitting = true;
    for (ZKTPanelHostBase *host : QList(ZKTPanelHostBase::allInstances()))
        host->closeWithoutAsking();
    RunOnMainThreadAsync([] {
        isQuitting = false;
        QCoreApplication::exit();
    });
}

bool isInScrollArea(const QWidget *widget)
{
    return qobject_cast<const QScrollArea *>(widget) ||
           (!widget->isWindow() && isInScrollArea(widget->parentWidget()));
}

// Scrolling a page with the wheel must not change the values of controls under the pointer. Lists ignore the
// wheel everywhere, since some contain commands, or names that stand for many settings.
class WheelFilter : public QObject
{
public:
    using QObject::QObject;

    bool eventFilter(QObject *object, QEvent *event) override
    {
        if (event->type() != QEvent::Wheel)
            return false;
        const bool holdsNumber = qobject_cast<QAbstractSpinBox *>(object) || qobject_cast<QSlider *>(object);
        if (!qobject_cast<QComboBox *>(object) &&
            !(holdsNumber && isInScrollArea(static_cast<QWidget *>(object))))
            return false;
        event->ignore();
        return true;
    }
};

// The session manager sends QEvent::Quit when the user logs out. By then nobody can answer a question.
class WindowApplication : public QApplication
{
public:
    using QApplication::QApplication;

private:
    bool event(QEvent *event) override
    {
        if (event->type() != QEvent::Quit)
            return QApplication::event(event);
        closeAllHosts();
        return true;
    }
};

XEvent signalled;

void handleSignal(int)
{
    if (signalled.IsSet())
        return;
    const int error = errno;   // of the interrupted code
    alarm(15);                 // ends the process if its main thread hangs
    signalled.Set();
    errno = error;
}

// At logout and shutdown, the system ends programs with SIGTERM. A terminal sends the other signals.
void closeHostsOnSignals()
{
    signalled.Open();
    auto *const notifier = new QSocketNotifier(signalled.Descriptor(), QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, [notifier] {
        notifier->setEnabled(false);
        alarm(0);
        closeAllHosts();
    });
    for (const int number : {SIGINT, SIGTERM, SIGHUP})
        if (signal(number, handleSignal) == SIG_IGN)
            signal(number, SIG_IGN);   // the parent process, such as nohup, had it ignored
}

bool hasWindows()
{
    return !ZKTPanelHostBase::allInstances().isEmpty() ||
           std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget *widget) {
               return widget->isVisible() && !widget->parentWidget() &&
                      widget->testAttribute(Qt::WA_QuitOnClose);
           });
}

QList<const ZKTPanel *> shownPanels()
{
    QList<const ZKTPanel *> panels;
    for (const ZKTPanelHostBase *host : ZKTPanelHostBase::allInstances())
        panels << host->currentPanel().get();
    return panels;
}

// Deletes released panels and windows while the application object still exists.
void processPendingEvents()
{
    for (int turn = 0; turn < 3; ++turn) {
        QCoreApplication::sendPostedEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

// If the display server ends, Qt calls exit(). Background threads are still at work then, and the destructors
// of static objects would wait for them.
void endWithDisplayServer()
{
    static bool isRunning = false;
    isRunning = true;
    std::atexit([] {
        if (isRunning)
            _exit(EXIT_FAILURE);
    });
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, [] { isRunning = false; });
}

int runEventLoop(const std::vector<std::string> &arguments,
                 const std::function<std::unique_ptr<ApplicationDelegate>()> &makeDelegate)
{
    ZKTGlobals globals;
    AlertUser = [](std::wstring_view text) {
        tell(nullptr, toQ(text), {}, [] { QCoreApplication::exit(1); });
    };
    if (!globals.checkSanity())
        return QApplication::exec();
    AlertUser = [](std::wstring_view text) {
        AppLogWriteF(L"%s\n", text);
        RunOnMainThreadAsync([message = toQ(text)] { tell(nullptr, message); });
    };
    AppLogStartup(L"Vellumsong", GetAppVersion());
    if (const XStr problem = DescribeSettingsProblem(); !problem.IsEmpty())
        AlertUser(problem);

    const std::unique_ptr<ApplicationDelegate> delegate = makeDelegate();
    // Quits after the last window that is not a host, such as a tag editor that was started on its own.
    QObject::connect(
        qApp, &QGuiApplication::lastWindowClosed, qApp, [] { onWindowClosed(false); }, Qt::QueuedConnection);
    delegate->applicationDidFinishLaunching(arguments);
    endWithDisplayServer();
    const int status = QApplication::exec();
    closeAllHosts();
    processPendingEvents();
    finishBackgroundWork();
    delegate->applicationWillTerminate();
    return status;
}

}   // namespace

ApplicationDelegate::ApplicationDelegate()
{
    currentDelegate = this;
}

ApplicationDelegate::~ApplicationDelegate()
{
    currentDelegate = nullptr;
}

ApplicationDelegate *ApplicationDelegate::instance()
{
    return currentDelegate;
}

QString ApplicationDelegate::windowTitleFromPanel(const QString &panelName) const
{
    if (panelName.contains("Vellumsong"))
        return panelName;
    return panelName.isEmpty() ? toQ(GetAppName()) : toQ(GetAppName()) + " - " + panelName;
}

void applyTheme()
{
    qApp->installEventFilter(new WheelFilter(qApp));
    // If the desktop provides its own style or its own colours, these are kept.
    if (QApplication::style()->name() != "fusion")
        return;
    const QPalette desktopPalette = QApplication::palette(),
                   fusion = QApplication::style()->standardPalette();
    QApplication::setStyle(new FlatStyle);
    if (desktopPalette.window() == fusion.window() && desktopPalette.highlight() == fusion.highlight()) {
        setPalettes(isDark(desktopPalette));
        QObject::connect(qApp, &QGuiApplication::applicationStateChanged, qApp, updateColorScheme);
    } else {   // some dark palettes lack this colour, and Qt's default is black
        QPalette hints;
        hints.setColor(QPalette::PlaceholderText, toneColor(Tone::Disabled, desktopPalette));
        QApplication::setPalette(hints);
    }
    // Qt's default font, which is used when the desktop sets none, is smaller than that of any desktop.
    if (QFont font = QApplication::font(); font.family() == "Sans Serif" && font.pointSize() == 9) {
        font.setPointSize(10);
        QApplication::setFont(font);
    }
}

int runApplication(int argc, char **argv, const QString &desktopFileName, QIcon (*applicationIcon)(),
                   const std::function<std::unique_ptr<ApplicationDelegate>()> &makeDelegate)
{
    // Qt doesn't get the user's arguments: it would interpret some as its own, and damage those that are not
    // UTF-8.
    char themeOption[] = "-platformtheme", portal[] = "xdgdesktopportal";
    char *qtArguments[] = {argv[0], themeOption, portal, nullptr};
    int qtArgumentCount = qEnvironmentVariableIsSet("QT_QPA_PLATFORMTHEME") ? 1 : 3;
    WindowApplication application(qtArgumentCount, qtArguments);
    std::setlocale(LC_NUMERIC, "C");
    QApplication::setApplicationName(toQ(GetAppName()));
    QApplication::setDesktopFileName(desktopFileName);
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setQuitLockEnabled(false);   // otherwise Qt could send QEvent::Quit itself
    closeHostsOnSignals();
    noticeMountedDisks();
    // Qt adds options to the command for the next login, which the program would take for files.
    QObject::connect(&application, &QGuiApplication::saveStateRequest, [](QSessionManager &session) {
        session.setRestartCommand(session.restartCommand().first(1));
    });
    applyTheme();
    installAccessibleViews();
    QApplication::setWindowIcon(applicationIcon());
    return runEventLoop({argv + 1, argv + argc}, makeDelegate);
}

void noticeMountedDisks()
{
    static const clFD table(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC));
    auto *const notifier = new QSocketNotifier(table.fd(), QSocketNotifier::Exception, qApp);   // on a change
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, [] {
        runInBackground(StoreMountPoints);
        if (ApplicationDelegate *const delegate = ApplicationDelegate::instance())
            delegate->mountedDisksChanged();
    });
}

bool canCloseHosts(const QList<ZKTPanelHostBase *> &hosts, const std::function<void()> &tryAgain)
{
    for (ZKTPanelHostBase *const host : hosts) {
        const auto close = [host, tryAgain] {
            host->closeWithoutAsking();
            if (tryAgain)
                tryAgain();
        };
        if (const PanelPtr panel = host->currentPanel();
            panel && !panel->panelIsWorking() && !panel->panelShouldClose(close)) {
            host->bringToFront();
            return false;
        }
    }
    return true;
}

bool canCloseAllHosts(const std::function<void()> &tryAgain)
{
    return canCloseHosts(QList(ZKTPanelHostBase::allInstances()), tryAgain);
}

void quitApplication()
{
    if (!canCloseAllHosts(quitApplication))
        return;
    if (!ZKTPanelHostBase::isAnyWorking())
        return closeAllHosts();
    QDialog *const question = ask(QApplication::activeWindow(), "Stop and quit?", "Work is still going on.",
                                  "Stop and Quit", [](bool accepted) {
                                      if (accepted && canCloseAllHosts(quitApplication))
                                          closeAllHosts();
                                  });
    // When the work has ended, the program quits, unless a window now shows something new, such as a log of
    // errors.
    checkWhileOpen(question, [question, before = shownPanels()] {
        if (!ZKTPanelHostBase::isAnyWorking())
            question->done(shownPanels() == before ? QDialog::Accepted : QDialog::Rejected);
    });
}

void onWindowClosed(bool returnsToLauncher)
{
    if (isQuitting || !currentDelegate)
        return;
    if (returnsToLauncher)
        currentDelegate->returnToLauncher();
    if (!hasWindows())
        QCoreApplication::exit();
}
