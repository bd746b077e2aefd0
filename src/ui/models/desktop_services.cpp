#include "ui/models/desktop_services.h"

#include "core/application.h"
#include "core/desktop.h"
#include "core/files/paths.h"
#include "platform/notifications.h"
#include "ui/models/main_thread.h"
#include "ui/models/urls.h"

#include <QCoreApplication>
#include <QVariant>

#include <algorithm>
#include <cmath>

namespace
{

const KLDockProgress *progressOwner;

// Reads the desktop file name as a property, since this library doesn't link the one with QGuiApplication.
std::string desktopEntry()
{
    return QCoreApplication::instance()->property("desktopFileName").toString().toStdString();
}

void showLauncherProgress(std::optional<double> fraction)
{
    static std::optional<double> shown;
    static LauncherProgress launcher(desktopEntry());
    if (std::exchange(shown, fraction) != fraction)
        launcher.Show(fraction);
}

void runWithCallback(QObject *receiver, std::function<bool()> work, std::function<void(bool)> done)
{
    if (!receiver || !done)
        return runInBackground([work] { work(); });
    runInBackground(receiver, [work, done]() -> std::function<void()> { return std::bind(done, work()); });
}

}   // namespace

void postNotification(const QString &title, const QString &text)
{
    // toStdString replaces characters that are not valid in UTF-8, which the message bus would reject.
    const Notification notification = {GetAppName().ToUTF8(), desktopEntry(), title.toStdString(),
                                       text.toHtmlEscaped().replace("&quot;", "\"").toStdString()};
    runInBackground([notification] { PostNotification(notification); });
}

void requestPowerAction(PowerAction action, QObject *receiver, std::function<void(bool)> done)
{
    runWithCallback(
        receiver, [action] { return RequestPowerAction(action); }, std::move(done));
}

void openDocument(const XStr &location, QObject *receiver, std::function<void(bool)> done)
{
    runWithCallback(
        receiver, [location] { return OpenURL(location); }, std::move(done));
}

void showInFileManager(const XStr &path)
{
    runInBackground([path, url = urlFromLocation(path).toEncoded().toStdString()] {
        if (!ShowInFileManager(url))
            (void)OpenURL(GetParentFolder(path));   // nobody waits for the result
    });
}

ZKTPreventSleep::ZKTPreventSleep() : inhibitor_(std::make_shared<SleepInhibitor>())
{
    // The thread holds a reference while it acquires the inhibitor. If clear() is called before logind has
    // replied, the inhibitor is released when this function returns.
    runInBackground([inhibitor = std::weak_ptr(inhibitor_), name = GetAppName().ToUTF8()] {
        if (const auto wanted = inhibitor.lock())
            wanted->Acquire(name, "Working on audio files");
    });
}

KLDockProgress::KLDockProgress()
{
    progressOwner = this;
}

// Launchers can't show that work is paused, so the bar only stops moving.
void KLDockProgress::showProgress(double fraction, bool)
{
    constexpr double steps = 50;
    if (progressOwner == this)
        showLauncherProgress(std::round(std::clamp(fraction, 0.0, 1.0) * steps) / steps);
}

void KLDockProgress::hideProgress()
{
    if (progressOwner == this)
        showLauncherProgress(std::nullopt);
}

void KLDockProgress::invalidate()
{
    hideProgress();
    if (progressOwner == this)
        progressOwner = nullptr;
}
