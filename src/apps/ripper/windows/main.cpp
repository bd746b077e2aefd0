#include "apps/ripper/windows/app_delegate.h"
#include "apps/shared/start_up.h"
#include "core/application.h"
#include "platform/single_process.h"
#include "ui/toolkit/icons.h"

#include <unistd.h>

// The name of this user's ripper. Rippers with different settings may run beside each other.
static std::string processName()
{
    const std::string folder = PathToOS(GetAppDataSubfolder(RipperIdentity.Folder));
    return "vellumsong-ripper-" + std::to_string(geteuid()) + "-" +
           std::to_string(std::hash<std::string>()(folder));
}

// Returns what allows this start to bring a window to the front. Older desktops set only the second variable.
static std::string activationToken()
{
    const QByteArray token = qgetenv("XDG_ACTIVATION_TOKEN");
    return (token.isEmpty() ? qgetenv("DESKTOP_STARTUP_ID") : token).toStdString();
}

int main(int argc, char **argv)
{
    // The desktop starts the ripper for every disc that is inserted. Only in one process do the windows know
    // which drives are in use.
    std::vector<std::string> start(argv, argv + argc);
    start[0] = activationToken();
    std::optional<clFD> furtherStarts = BecomeSingleProcess(processName(), start);
    if (!furtherStarts)
        return EXIT_SUCCESS;
    PrepareWindowProcess(RipperIdentity);
    return runApplication(
        argc, argv, "vellumsong-ripper", [] { return logo(Logo::Ripper); },
        [&] { return std::make_unique<CDRipperAppDelegate>(std::move(*furtherStarts)); });
}
