#include "platform/notifications.h"

#include "platform/bus.h"

bool PostNotification(const Notification &notification)
{
    constexpr Bus::Method notify = {"org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                                    "org.freedesktop.Notifications", "Notify"};
    constexpr uint32_t replacesNone = 0;
    constexpr int noActions = 0, oneHint = 1, usualTime = -1;
    const char *const entry = notification.DesktopEntry.c_str();
    return Bus(Bus::Kind::Session)
               .Call(notify, "susssasa{sv}i", notification.Application.c_str(), replacesNone, entry,
                     notification.Title.c_str(), notification.Text.c_str(), noActions, oneHint,
                     "desktop-entry", "s", entry, usualTime) != nullptr;
}

bool ShowInFileManager(const std::string &url)
{
    constexpr Bus::Method showItems = {"org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                       "org.freedesktop.FileManager1", "ShowItems"};
    return Bus(Bus::Kind::Session).Call(showItems, "ass", 1, url.c_str(), "") != nullptr;
}

LauncherProgress::LauncherProgress(const std::string &desktopEntry)
    : application_("application://" + desktopEntry + ".desktop"), thread_([this] { Run(); })
{
}

LauncherProgress::~LauncherProgress()
{
    {
        const std::lock_guard lock(mutex_);
        isEnding_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

void LauncherProgress::Show(std::optional<double> fraction)
{
    const std::lock_guard lock(mutex_);
    fraction_ = fraction;
    isChanged_ = true;
    changed_.notify_one();
}

void LauncherProgress::Run()
{
    const Bus bus(Bus::Kind::Session);
    while (bus.Handle()) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return isChanged_ || isEnding_; });
        if (!isChanged_)
            return;
        isChanged_ = false;
        const std::optional<double> fraction = fraction_;
        lock.unlock();
        sd_bus_emit_signal(bus.Handle(), "/", "com.canonical.Unity.LauncherEntry", "Update", "sa{sv}",
                           application_.c_str(), 2, "progress", "d", fraction.value_or(0), "progress-visible",
                           "b", int{fraction.has_value()});
    }
}
