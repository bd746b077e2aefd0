/*
 * Checks where the program keeps its files, how it answers version queries, and what its logs and
 * self-test write. The tests redirect the environment to a scratch folder and then compare paths,
 * file contents or printed text. Code that may end the process, or that has to start afresh, runs
 * in a child process, and the parent reads the files it leaves behind.
 */
#include "core/application.h"
#include "core/app_log.h"
#include "core/debug_log.h"
#include "core/process/helper_program.h"
#include "core/self_test.h"
#include "support/child.h"
#include "support/child_command.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::StartsWith;

namespace
{

std::string Text(const ScratchFolder &folder, const std::string &name)
{
    const XMem bytes = folder.Read(name);
    return {bytes.begin(), bytes.end()};
}

}   // namespace

TEST(Application, KeepsItsFilesInAPrivateFolder)
{
    const ScratchFolder folder;
    const EnvironmentChange home("HOME", (folder / "home").c_str()), data("XDG_DATA_HOME", nullptr);
    {
        const EnvironmentChange none("_APPDATA_OVERRIDE", nullptr);
        EXPECT_EQ(PathToOS(GetAppDataFolder()), folder / "home/.local/share/");
    }
    const EnvironmentChange other("_APPDATA_OVERRIDE", (folder / "data").c_str());
    SetAppFolder(L"Qxripper", true);
    EXPECT_EQ(PathToOS(GetAppFolder()), folder / "data/Qxripper/");
    EXPECT_EQ(PathToOS(GetAppFolderPath(L"XRegistry")), folder / "data/Qxripper/XRegistry");
    // Mode 700 gives access to the owner only.
    EXPECT_EQ(folder.Run("stat -c %a data/Qxripper"), "700\n");

    EXPECT_TRUE(ZKTGlobals().checkSanity());
    // With false the folder isn't created, so the check below fails and names the path through
    // AlertUser.
    SetAppFolder(L"missing", false);
    XStr alert;
    AlertUser = [&](std::wstring_view text) { alert = text; };
    EXPECT_FALSE(ZKTGlobals().checkSanity());
    EXPECT_EQ(PathToOS(alert), "No write access to: " + (folder / "data/missing/"));
}

TEST(Application, FindsTheUsersFolders)
{
    const ScratchFolder folder;
    const EnvironmentChange home("HOME", (folder / "").c_str()), config("XDG_CONFIG_HOME", nullptr);
    EXPECT_EQ(PathToOS(GetKnownFolder(KnownFolder::Music)), folder / "Music");
    // The quotes around 'END' keep the shell from expanding $HOME. The file contains it literally,
    // and GetKnownFolder has to replace it. It also has to skip the comment line and drop the
    // slash at the end of "/films/". Pictures has no entry and keeps its default.
    folder.Run("mkdir .config && cat > .config/user-dirs.dirs <<'END'\n"
               "# written by the desktop\nXDG_MUSIC_DIR=\"$HOME/Musik\"\nXDG_VIDEOS_DIR=\"/films/\"\nEND");
    EXPECT_EQ(PathToOS(GetKnownFolder(KnownFolder::Music)), folder / "Musik");
    EXPECT_EQ(GetKnownFolder(KnownFolder::Movies), L"/films");
    EXPECT_EQ(PathToOS(GetKnownFolder(KnownFolder::Pictures)), folder / "Pictures");
}

TEST(Application, PrintsItsVersionAndExits)
{
    const ScratchFolder folder;
    // Returns what a child prints for these arguments. HandleVersionQueryArgs may end the process,
    // so "goes on" appears only if it returns. Opening the file with "w" empties it, so no answer
    // contains an earlier one.
    const auto answer = [&](std::vector<const char *> arguments) {
        EXPECT_TRUE(RunInChild([&] {
            if (!freopen((folder / "printed").c_str(), "w", stdout))
                return false;
            HandleVersionQueryArgs(static_cast<int>(arguments.size()), arguments.data());
            return puts("goes on") >= 0 && fflush(stdout) == 0;
        }));
        return Text(folder, "printed");
    };
    const std::string version = GetAppVersion().ToUTF8() + "\n";
    EXPECT_THAT(version, testing::MatchesRegex("[0-9]+\\.[0-9]+\\.[0-9]+\n"));
    EXPECT_EQ(answer({"program", "file", "--print-version", "--is-beta"}), version);
    // The first query decides: --is-beta prints nothing and ends the program before
    // --print-version is reached.
    EXPECT_EQ(answer({"program", "--is-beta", "--print-version"}), "");
    // The first argument is the name of the program and is not taken for an option.
    EXPECT_EQ(answer({"--print-version"}), "goes on\n");
}

TEST(AppLog, KeepsTheLogOfThePreviousRun)
{
    const ScratchFolder folder;
    const EnvironmentChange data("_APPDATA_OVERRIDE", (folder / "").c_str());
    // Each child stands for one start of the program. The third start keeps the log of 2.0 as the
    // previous one, and the log of 1.0 is gone.
    for (const wchar_t *version : {L"1.0", L"2.0", L"3.0"})
        EXPECT_TRUE(RunInChild([&] {
            SetAppFolder(L"App", true);
            AppLogStartup(L"Vellumsong", version);
            AppLogWriteF(L"%i files\n", 5);
            return true;
        }));
    // The three bytes are the UTF-8 byte order mark.
    EXPECT_THAT(Text(folder, "App/AppLog.txt"), StartsWith("\xEF\xBB\xBFVellumsong starting up, PID: "));
    EXPECT_THAT(Text(folder, "App/AppLog.txt"), HasSubstr("\nVersion: 3.0\nTemp path: /"));
    EXPECT_THAT(Text(folder, "App/AppLog.txt"), testing::EndsWith("\n5 files\n"));
    EXPECT_THAT(Text(folder, "App/AppLog-previous.txt"), HasSubstr("Version: 2.0\n"));
}

TEST(DebugLog, IsWrittenOnlyWhileEnabled)
{
    const ScratchFolder folder;
    folder.Run("mkdir Documents");
    const EnvironmentChange home("HOME", (folder / "").c_str()), config("XDG_CONFIG_HOME", nullptr);
    // The shell exits with the value of the variable, or with 0 if it is unset. This shows whether
    // programs started from here learn that the log is enabled.
    const XStrList ask = Shell(L"exit ${VELLUMSONG_DEBUG:-0}");
    XDebugLogFile closed;
    SetDebugLogEnabled(true);
    XDebugLogFile first, second;
    // This is a wait status, which holds the exit code in its second byte: 0x100 means exit code
    // 1.
    EXPECT_EQ(RunShellCommand(ask), 0x100);
    SetDebugLogEnabled(false);
    EXPECT_EQ(RunShellCommand(ask), 0);
    // A log object that was created while logging was disabled stays closed, even though logging
    // was enabled later.
    EXPECT_FALSE(closed.IsOpen() || XDebugLogFile().IsOpen());
    const std::string start = "QXDebug-" + std::to_string(getpid());
    // The second log of the same process gets +1 in its name. The two closed objects have left no
    // file.
    EXPECT_EQ(folder.Run("ls Documents"), start + "+1.txt\n" + start + ".txt\n");
}

TEST(SelfTest, ListsTheTestsAndTheirResults)
{
    const ScratchFolder folder;
    // The script prints its second argument and fails if that is "broken", because the comparison
    // is its last command. As $2 is unquoted in echo, an empty argument leaves just "vectors:".
    folder.Run(
        "printf '#!/bin/sh\\necho vectors: $2\\n[ \"$2\" != broken ]\\n' > tests.sh && chmod +x tests.sh");
    SetAppName(L"Vellumsong CD Ripper");
    const std::vector<InternalTest> good = {{"VST", [] { return XStr(); }}};
    const std::vector<InternalTest> bad = {{"VST", [] { return XStr(L"no host"); }}};
    const auto run = [&](const std::vector<InternalTest> &tests, bool hasVectors, const wchar_t *name = L"") {
        // The working folder is restored after each call, so that a change made by RunSelfTest
        // can't affect the next one.
        const auto workingFolder = std::filesystem::current_path();
        testing::internal::CaptureStdout();
        const int status = RunSelfTest(tests, hasVectors, name);
        std::filesystem::current_path(workingFolder);
        return testing::internal::GetCapturedStdout() + "= " + std::to_string(status);
    };
    const std::string start = "Vellumsong CD Ripper for Linux\nVersion: " + GetAppVersion().ToUTF8();
    const EnvironmentChange none("QX_TEST_VECTORS", nullptr);
    EXPECT_THAT(run(good, false), StartsWith(start + " ["));
    EXPECT_THAT(run(good, false), HasSubstr("]\nInternal test: VST...\nTest vectors skipped.\n= 0"));
    EXPECT_THAT(run(bad, false), HasSubstr("VST...\nno host\n= 1"));
    // Missing test vectors give -1, while a failed internal test gives 1.
    EXPECT_THAT(run({}, true), HasSubstr("QX_TEST_VECTORS not set\n= -1"));
    const EnvironmentChange vectors("QX_TEST_VECTORS", (folder / "").c_str());
    EXPECT_THAT(run(good, true), HasSubstr("VST...\nvectors:\n= 0"));
    // If a test is named, the internal tests are left out, so the failing one in bad doesn't
    // matter. The name arrives as one argument: split at the space, $2 would be just "a".
    EXPECT_THAT(run(bad, true, L"a b"), HasSubstr("]\nvectors: a b\n= 0"));
    EXPECT_THAT(run(good, true, L"broken"), HasSubstr("]\nvectors: broken\n= -1"));
}
