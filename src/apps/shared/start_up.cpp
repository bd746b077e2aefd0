#include "apps/shared/start_up.h"

#include "apps/shared/selftest/tag_dump.h"
#include "apps/shared/selftest/tagging_test.h"
#include "core/application.h"
#include "core/files/files.h"
#include "core/process/executable.h"
#include "core/process/helper_program.h"
#include "core/self_test.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/worker/job.h"

#include <algorithm>
#include <csignal>

#include <sys/resource.h>
#include <unistd.h>

namespace
{

constexpr int MissingArgument = -1;

// Programs that run for days ask for their path only now and then, and after an upgrade the system no longer
// knows it.
void RememberOwnPath()
{
    (void)GetExecutablePath();
}

void UseSettings(bool replaceInherited)
{
    XRegistry::SetFileLocation(GetAppFolderPath(L"XRegistry"), replaceInherited);
    XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
}

std::vector<InternalTest> InternalTests()
{
    std::vector<InternalTest> tests;
    for (const PlugInHost &host : BuiltInModules().PlugInHosts)
        tests.push_back({host.Kind, host.SelfTest});
    return tests;
}

bool HasDisplay()
{
    return std::ranges::any_of(std::array{"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"},
                               [](const char *name) {
                                   const char *const value = getenv(name);
                                   return value && *value;
                               });
}

// Every worker costs the window process some pipes and events.
void RaiseOpenFileLimit()
{
    constexpr rlim_t wanted = 4096;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) == 0 && limit.rlim_cur < wanted && limit.rlim_max >= wanted) {
        limit.rlim_cur = wanted;
        setrlimit(RLIMIT_NOFILE, &limit);
    }
}

// What is missing there, or can't be taken over, starts from its defaults.
void SeedSupportFolder(const XStr &from)
{
    for (const wchar_t *name : {L"XRegistry", L"genres.txt", L"DefaultTagEdit.txt"})
        (void)CopyFile(from + name, GetAppFolderPath(name), false);
    (void)MoveFile(from + L"CDRipperCache.bin", GetAppFolderPath(L"CDRipperCache.bin"));
}

}   // namespace

std::optional<int> RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity)
{
    RememberOwnPath();
    SetAppName(identity.DisplayName);
    HandleVersionQueryArgs(argc, argv);
    // A worker in a terminal needs the folder for its counters. One that is seeded must be new to the
    // windows.
    SetAppFolder(identity.Folder, !identity.SeedFolder);
    // A worker inherits the settings of the window process that started it.
    UseSettings(false);

    for (int i = 1; i < argc; ++i) {
        const std::string_view role = argv[i];
        const int parameters = argc - i - 1;
        const auto parameter = [&](int number) { return PathFromOS(argv[i + number]); };
        if (role == "-coreconverter")
            return CoreConverterMain(argc, argv);
        if (role == "--selftest")
            return RunSelfTest(InternalTests(), identity.HasTestVectors);
        if (role == "--selftest-specific")
            return parameters < 1 ? MissingArgument : RunSelfTest({}, identity.HasTestVectors, parameter(1));
        if (role == "-read-tags")
            return parameters < 2 ? MissingArgument : ReadTagsCommand(parameter(1), parameter(2));
        if (role == "-test-tags")
            return parameters < 2 ? MissingArgument : TestTagsCommand(parameter(1), parameter(2));
        if (role == "-test-tagging")
            return parameters < 1 ? MissingArgument : QXTaggingTestMain(parameter(1));
    }
    return std::nullopt;
}

int RunEntry(int argc, char **argv, const ApplicationIdentity &identity)
{
    // A file that outgrows its limit is an error, as a full disk is. So it is for all programs that we start.
    signal(SIGXFSZ, SIG_IGN);
    // The window program starts its workers as this one, which thus never load Qt.
    if (const std::optional<int> status = RunWithoutWindow(argc, argv, identity))
        return *status;
    if (!HasDisplay()) {
        fprintf(stderr,
                "There is no display for the windows of %s. To convert a file in the terminal:\n"
                "  %s -coreconverter -infile=song.wav -outfile=song.flac -convert_to=FLAC\n",
                GetAppName().ToUTF8().c_str(), argv[0]);
        return 1;
    }
    const std::string windows = PathToOS(GetExecutablePath() + WindowProgramSuffix);
    execv(windows.c_str(), argv);
    fprintf(stderr, "Can't start %s: %s\n", windows.c_str(), GetLastErrorText().ToUTF8().c_str());
    return 1;
}

void PrepareWindowProcess(const ApplicationIdentity &identity)
{
    RememberOwnPath();
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
    RaiseOpenFileLimit();
    SetAppName(identity.DisplayName);
    const bool isNew = !FileExists(GetAppDataSubfolder(identity.Folder));
    SetAppFolder(identity.Folder, true);
    if (isNew && identity.SeedFolder)
        SeedSupportFolder(GetAppDataSubfolder(identity.SeedFolder));
    // Whether that helped, ZKTGlobals finds out and tells.
    if (access(PathToOS(GetAppFolder()).c_str(), W_OK) != 0)
        RunShellCommand({L"chmod", L"-R", L"u+rwx", L"--", GetAppFolder().c_str()});
    // A ripper that the converter has started has settings of its own.
    UseSettings(true);
    InstallFirstRunDefaults();
}
