#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

// Notifications and other desktop services. Texts must be valid UTF-8. Each function returns false if the
// desktop doesn't offer the service.

struct Notification {
    std::string Application;
    std::string DesktopEntry;   // without ".desktop"; also the name of the icon
    std::string Title;
    std::string Text;   // markup, in which "&" and "<" must be escaped
};
bool PostNotification(const Notification &notification);

bool ShowInFileManager(const std::string &url);

// Shows a progress bar on the application's launcher icon. The desktop removes it when the connection closes,
// so that a thread of this object keeps the connection open.
class LauncherProgress
{
public:
    explicit LauncherProgress(const std::string &desktopEntry);
    ~LauncherProgress();

    void Show(std::optional<double> fraction);   // no value hides the bar; returns without waiting

private:
    void Run();

    const std::string application_;
    std::mutex mutex_;   // guards the following members
    std::optional<double> fraction_;
    bool isChanged_ = false;
    bool isEnding_ = false;
    std::condition_variable changed_;
    std::thread thread_;
};
