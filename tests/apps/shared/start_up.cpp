/*
 * Starts both programs through a shell to check their printed text and exit status, then calls
 * PrepareWindowProcess inside the test process itself. The ProgramStart tests run once per program
 * name, each with its own SettingsFolder. The WindowProcess tests depend on the order of their
 * calls, as each call decides which settings XRegistry uses from then on.
 */
#include "apps/shared/start_up.h"
#include "core/settings/settings.h"
#include "platform/volumes.h"
#include "support/folders.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

class ProgramStart : public testing::TestWithParam<std::string>
{
protected:
    const std::string program = PROGRAM_FOLDER "/vellumsong-" + GetParam();
    const SettingsFolder folder;
};
INSTANTIATE_TEST_SUITE_P(, ProgramStart, testing::Values("converter", "ripper"));

TEST_P(ProgramStart, ExplainsTerminalUseWithoutADisplay)
{
    // Unsetting the variables keeps a window from opening when the tests run on a desktop. The
    // echo makes the exit status the last line of the output.
    const std::string output =
        folder.Run("env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM " + program + "; echo $?");
    EXPECT_THAT(output, testing::EndsWith("-convert_to=FLAC\n1\n"));
    EXPECT_EQ(folder.Run(program + " -test-tags song.flac; echo $?"),
              "-test-tags: an argument is missing.\n255\n");
}

TEST_P(ProgramStart, AnswersInTheTerminal)
{
    // Standard error goes to a file, so an answer holds just standard output and the status. Each
    // call overwrites the file, so it must be read right after the call that it belongs to.
    const auto answer = [&](const std::string &arguments) {
        return folder.Run("env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM " + program + " " +
                          arguments + " 2>errors; echo $?");
    };
    EXPECT_THAT(answer("--help"),
                testing::AllOf(HasSubstr("Usage: vellumsong-" + GetParam()), testing::EndsWith("\n0\n")));
    EXPECT_THAT(answer("--version"), testing::MatchesRegex("Vellumsong [A-Za-z ]+ [0-9.]+\n0\n"));
    EXPECT_EQ(answer("-- song.flac"), answer("song.flac"));
    EXPECT_EQ(answer("--edit-tag song.flac"), "2\n");
    EXPECT_THAT(folder.Run("cat errors"), testing::StartsWith("Unknown option: --edit-tag\n"));
}

// With sanitizers, programs also load the libraries that they don't use.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_P(ProgramStart, LoadsNoLargeLibraries)
{
    const std::string libraries = folder.Run("ldd " + program);
    for (const char *heavy : {"libQt", "libglib", "libsystemd", "libssl", "libcrypto", "libavcodec"})
        EXPECT_THAT(libraries, Not(HasSubstr(heavy)));
}
#endif

TEST(WindowProcess, CopiesTheConvertersSettingsIntoANewRipperFolder)
{
    const SettingsFolder folder;
    PrepareWindowProcess(ConverterIdentity);
    ASSERT_TRUE(XRegistry::SetString(L"first", L"Choice"));
    folder.Run("touch data/Vellumsong/CDRipperCache.bin");
    PrepareWindowProcess(RipperIdentity);
    EXPECT_EQ(XRegistry::GetString(L"Choice"), L"first");
    // The pattern covers both folders, so the single match shows that the cache was moved, while
    // the settings were copied.
    EXPECT_EQ(folder.Run("cd data && stat -c %a Qxripper && ls */*.bin"),
              "700\nQxripper/CDRipperCache.bin\n");

    ASSERT_TRUE(XRegistry::SetString(L"second", L"Choice"));
    // The converter must still see its own value. Preparing the ripper again must not repeat the
    // copy, or "second" would be lost.
    PrepareWindowProcess(ConverterIdentity);
    EXPECT_EQ(XRegistry::GetString(L"Choice"), L"first");
    PrepareWindowProcess(RipperIdentity);
    EXPECT_EQ(XRegistry::GetString(L"Choice"), L"second");
}

TEST(WindowProcess, KnowsTheDisksThatWereMountedWhenItStarted)
{
    const SettingsFolder folder;
    // Only a successful mount prints something, so empty output means that it failed.
    if (folder.Run("mkdir disk; mount -t tmpfs none disk 2>/dev/null && echo mounted || true").empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    PrepareWindowProcess(RipperIdentity);
    folder.Run("umount disk");
    EXPECT_FALSE(MountedVolumes().IsStillMounted(folder / "disk/Music"));
}
