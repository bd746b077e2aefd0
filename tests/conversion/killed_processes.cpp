// Workers and the window process are killed at random times, sometimes on a disk that becomes full.

#include "conversion/run.h"
#include "core/files/files.h"
#include "core/process/child_process.h"
#include "support/child_command.h"
#include "support/settings_folder.h"
#include "support/small_disk.h"

#include <csignal>
#include <random>

namespace fs = std::filesystem;

namespace
{

// Returns the child processes that the threads of a process have started.
std::vector<pid_t> ChildrenOf(pid_t process)
{
    std::vector<pid_t> children;
    std::error_code error;
    // Linux lists children separately for each thread, so the main thread alone would not show
    // those that others have started. With the error code, a folder that can't be opened gives an
    // empty list instead of an exception.
    for (const auto &thread : fs::directory_iterator("/proc/" + std::to_string(process) + "/task", error)) {
        std::ifstream list(thread.path() / "children");
        for (pid_t child; list >> child;)
            children.push_back(child);
    }
    return children;
}

// Returns false for zombie processes, too.
bool IsRunning(pid_t process)
{
    // A zombie still has its folder in /proc, but its command line is empty. A missing file also
    // ends at once, so both count as not running.
    std::ifstream arguments("/proc/" + std::to_string(process) + "/cmdline");
    return arguments.peek() != std::ifstream::traits_type::eof();
}

}   // namespace

// The test starts this by its name in a folder that contains "in", and DESTINATION must be set.
// There, in/7.wav becomes 7.flac. As the source is to be deleted afterwards, one of the two files
// has to be intact whenever a process dies.
CHILD_PROCESS(WindowProcess)
{
    const XTempFolderScope temporary(L"window", true);
    QXConversionSpec spec;
    ZKTMultiEncEntry &output = spec.encoders.emplace_back();
    output.encoder = L"FLAC";
    output.dspEffects = {{L"Verify Output Integrity", L""}, {L"Delete Source File", L""}};
    for (const auto &source : fs::directory_iterator("in")) {
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = QXConvertSource::withURL(PathFromOS(fs::absolute(source.path()).native()));
        entry.urlTo = PathFromOS(getenv("DESTINATION") + ("/" + source.path().stem().native()) + ".flac");
    }
    ConversionRun(std::move(spec)).Wait();
}

TEST(KilledProcesses, LoseNoSourceAndLeaveNoIncompleteFile)
{
    const SettingsFolder files;
    const SmallDisk small;
    setenv("TMPDIR", (files / "").c_str(), true);
    files.Run("sox -n -r 44100 -b 16 -c 2 song.wav synth 1 pinknoise && flac -s song.wav && mkdir out");
    const std::string song = files.Run("metaflac --show-md5sum song.flac");
    // The default seed repeats the same choices in each run, but what the processes have reached
    // by then still varies.
    std::mt19937 random;
    const auto randomBelow = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
    for (int round = 0; round < 12; ++round) {
        // Rounds 2, 5, 8 and 11 use the small disk if it is mounted.
        const std::string destination = round % 3 == 2 && small.IsMounted() ? small.Path() : files / "out";
        files.Run("rm -rf in '" + destination +
                  "'/*; mkdir in; for i in $(seq 24); do cp song.wav in/$i.wav; done");
        XWorkerProcess window;
        window.m_folder = PathFromOS(files / "");
        window.m_env["DESTINATION"] = destination;
        ASSERT_TRUE(window.Start(ChildProcessCommand(L"WindowProcess"), 0));

        std::vector<pid_t> workers;
        for (uint32_t kills = randomBelow(6); kills > 0; --kills) {
            // Waits 20 to 80 ms, so that the up to five kills hit different stages of the work.
            usleep(20000 + randomBelow(60000));
            workers = ChildrenOf(window.m_Process);
            if (!workers.empty())
                kill(workers[randomBelow(static_cast<uint32_t>(workers.size()))], SIGKILL);
        }
        // Rounds 3, 7 and 11 let the window process finish, so it has to cope with the killed
        // workers itself.
        if (round % 4 != 3) {
            usleep(randomBelow(300000));
            // The list must be read before the kill, since orphans get another parent and can't be
            // found through the window process any more.
            workers = ChildrenOf(window.m_Process);
            kill(window.m_Process, SIGKILL);
        }
        EXPECT_TRUE(window.Wait(600000));
        // Workers have to end without help, within about 6000 * 10 ms = 60 s. The files are
        // checked after that, because a running worker could still change them.
        for (const pid_t worker : workers)
            for (int wait = 0; IsRunning(worker); ++wait, usleep(10000))
                ASSERT_LT(wait, 6000) << "a worker outlives the window process";

        // An existing output must decode without errors and have the checksum of the song.
        // Otherwise the source must still be there, byte for byte. The checksum has 32 digits, and
        // substr drops the line break after them.
        files.Run("cd '" + destination +
                  "' && for i in $(seq 24); do if [ -e $i.flac ]; then flac -st $i.flac && "
                  "[ \"$(metaflac --show-md5sum $i.flac)\" = " +
                  song.substr(0, 32) +
                  " ] || exit 1; "
                  "else cmp '" +
                  files / "song.wav" + "' '" + files / "in/" + "'$i.wav || exit 1; fi; done");
    }
    // The environment belongs to the whole process, so later tests would inherit the folder.
    unsetenv("TMPDIR");
}
