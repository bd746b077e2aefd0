#include "apps/shared/start_up.h"

#include "apps/shared/selftest/tag_dump.h"
#include "apps/shared/selftest/tagging_test.h"
#include "core/application.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/mount_points.h"
#include "core/process/executable.h"
#include "core/process/helper_program.h"
#include "core/self_test.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/worker/job.h"
#include "naming/replacement.h"

#include <algorithm>
#include <csignal>
#include <span>

#include <sys/resource.h>
#include <unistd.h>

namespace
{

constexpr int MissingArgument = -1;
constexpr int WrongUsage = 2;

// GetExecutablePath finds the path at its first call and keeps it. That call must come early: once an upgrade
// has replaced the program's file, the system no longer knows the path.
void RememberOwnPath()
{
    (void)GetExecutablePath();
}

void OpenSettings(bool replaceInherited)
{
    XRegistry::SetFileLocation(GetAppFolderPath(L"XRegistry"), replaceInherited);
    XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
}

int PrintAndClose(const std::string &text)
{
    const bool printed = std::fputs(text.c_str(), stdout) >= 0;
    return std::fclose(stdout) == 0 && printed ? EXIT_SUCCESS : EXIT_FAILURE;
}

std::vector<InternalTest> InternalTests()
{
    std::vector<InternalTest> tests;
    for (const PlugInHost &host : BuiltInModules().PlugInHosts)
        tests.push_back({host.Kind, host.SelfTest});
    return tests;
}

// Their parameters follow them on the command line.
struct TestMode {
    std::string_view Option;
    int ParameterCount;
    int (*Run)(const XStrList &parameters, const ApplicationIdentity &identity);
};
using Identity = ApplicationIdentity;
constexpr TestMode TestModes[] = {
    {"--selftest", 0,
     [](const XStrList &, const Identity &identity) {
         return RunSelfTest(InternalTests(), identity.HasTestVectors);
     }},
    {"--selftest-specific", 1,
     [](const XStrList &name, const Identity &identity) {
         return RunSelfTest({}, identity.HasTestVectors, name[0]);
     }},
    {"-read-tags", 2,
     [](const XStrList &files, const Identity &) { return ReadTagsCommand(files[0], files[1]); }},
    {"-test-tags", 2,
     [](const XStrList &files, const Identity &) { return TestTagsCommand(files[0], files[1]); }},
    {"-test-tagging", 1,
     [](const XStrList &folder, const Identity &) { return QXTaggingTestMain(folder[0]); }},
};

int RunTestMode(const TestMode &mode, std::span<char *> arguments, const ApplicationIdentity &identity)
{
    if (std::ssize(arguments) < mode.ParameterCount) {
        fprintf(stderr, "%s: an argument is missing.\n", mode.Option.data());
        return MissingArgument;
    }
    XStrList parameters;
    for (const char *argument : arguments.first(mode.ParameterCount))
        parameters.Add(PathFromOS(argument));
    XRegistry::SetFileLocation(L"/dev/null", true);   // tests don't depend on the user's settings
    return mode.Run(parameters, identity);
}

int RunWorker(int argc, char **argv, const ApplicationIdentity &identity)
{
    // A worker that was started in a terminal stores counters in this folder. A folder that starts with the
    // settings of another one is not created here, because PrepareWindowProcess copies them only if the
    // folder does not exist.
    SetAppFolder(identity.Folder, !identity.SeedFolder);
    // A worker uses the settings file of the window process that started it.
    OpenSettings(false);
    return CoreConverterMain(argc, argv);
}

bool HasDisplay()
{
    return std::ranges::any_of(std::array{"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"},
                               [](const char *name) {
                                   const char *const value = getenv(name);
                                   return value && *value;
                               });
}

// Returns the exit status, or nothing if the windows are to open. A file may have a name like an option.
std::optional<int> HandleOptions(int argc, char **argv, const ApplicationIdentity &identity)
{
    const std::string_view usage = identity.Usage;
    for (int i = 1; i < argc; ++i) {
        const std::string_view argument = argv[i];
        if (argument == "--")
            break;
        if (!argument.starts_with('-') || argument == identity.WindowOption ||
            FileExists(PathFromOS(argv[i])))
            continue;
        if (argument == "--help" || argument == "-h")
            return PrintAndClose(std::string(usage));
        if (argument == "--version")
            return PrintAndClose((GetAppName() + L" " + GetAppVersion()).ToUTF8() + "\n");
        fprintf(stderr, "Unknown option: %s\n%s", argv[i], usage.data());
        return WrongUsage;
    }
    return std::nullopt;
}

// The window process needs several pipes and events for every worker.
void RaiseOpenFileLimit()
{
    constexpr rlim_t wanted = 4096;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) == 0 && limit.rlim_cur < wanted && limit.rlim_max >= wanted) {
        limit.rlim_cur = wanted;
        setrlimit(RLIMIT_NOFILE, &limit);
    }
}

// Errors are ignored: for files that are missing or can't be copied, the defaults apply.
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
    SetFileNameReplacementSetting(identity.FileNameReplacementSetting);
    HandleVersionQueryArgs(argc, argv);
    for (int i = 1; i < argc; ++i) {
        if (argv[i] == std::string_view("-coreconverter"))
            return RunWorker(argc, argv, identity);
        if (const auto *const mode = std::ranges::find(TestModes, argv[i], &TestMode::Option);
            mode != std::end(TestModes))
            return RunTestMode(*mode, {argv + i + 1, argv + argc}, identity);
    }
    return std::nullopt;
}

int RunEntry(int argc, char **argv, const ApplicationIdentity &identity)
{
    // Writing beyond the file size limit then fails with an error, like writing to a full disk, instead of
    // ending the process. Child processes inherit this.
    signal(SIGXFSZ, SIG_IGN);
    // The window program uses this program for its workers, so that they don't load Qt.
    if (const std::optional<int> status = RunWithoutWindow(argc, argv, identity))
        return *status;
    if (const std::optional<int> status = HandleOptions(argc, argv, identity))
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
    // Another window program may have started this one, directly or through a file manager.
    IgnoreInheritedTempFolder();
    RememberOwnPath();
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
    RaiseOpenFileLimit();
    SetAppName(identity.DisplayName);
    SetFileNameReplacementSetting(identity.FileNameReplacementSetting);
    const bool isNew = !FileExists(GetAppDataSubfolder(identity.Folder));
    SetAppFolder(identity.Folder, true);
    if (isNew && identity.SeedFolder)
        SeedSupportFolder(GetAppDataSubfolder(identity.SeedFolder));
    // If the folder is still not writable, ZKTGlobals::checkSanity reports it.
    if (access(PathToOS(GetAppFolder()).c_str(), W_OK) != 0)
        (void)RunShellCommand({L"chmod", L"-R", L"u+rwx", L"--", GetAppFolder().c_str()});
    // The ripper must use its own settings file, even if the converter started it.
    OpenSettings(true);
    (void)InstallFirstRunDefaults();   // the next start tries again
    // A disk may be missing, or removed before the first conversion or rip, which must then not write to its
    // mount point.
    StoreMountPoints();
}
