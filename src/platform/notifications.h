#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

// What the desktop shows on an application's behalf. Texts are valid UTF-8; each function returns false where
// nobody offers the service.

struct Notification {
    std::string Application;
    std::string DesktopEntry;   // without ".desktop"; also the name of the icon
    std::string Title;
    std::string Text;   // markup: "&" and "<" are escaped
};
bool PostNotification(const Notification &notification);

bool ShowInFileManager(const std::string &url);

// A progress bar on the icon in the launcher. That goes with the connection that set it, which a thread of
// this object therefore keeps open.
class LauncherProgress
{
public:
    explicit LauncherProgress(const std::string &desktopEntry);
    ~LauncherProgress();

    void Show(std::optional<double> fraction);   // nothing hides it; never waits

private:
    void Run();

    const std::string application_;
    std::mutex mutex_;   // for the three below
    std::optional<double> fraction_;
    bool isChanged_ = false;
    bool isEnding_ = false;
    std::condition_variable changed_;
    std::thread thread_;
};
