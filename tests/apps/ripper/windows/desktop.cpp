/*
 * Runs the built ripper as a process of its own in an X server, steers it with xdotool and
 * signals, and then looks at the files it left behind. A test hands shell commands to ripUntil,
 * which places them in one script between the wait for the window and the rip, and the wait for
 * the end of the process. That call blocks, so the expectations in C++ see the state after the
 * program has ended. Changes to the disc or the drives of the fixture have to be made before it.
 */
#include "fixture.h"
#include "support/x_server.h"

namespace
{

// Runs the program that users start in an X server, and controls it only with the keyboard.
class RipperProgram : public RipperTest
{
protected:
    // Inserts the disc, starts ripping, runs the shell commands, and waits until the program has ended.
    void ripUntil(const std::string &commands)
    {
        addToLookupServer(disc, {});
        drives.Insert(0, disc);
        folder.Run("mkdir -p home data/Qxripper && cp XRegistry data/Qxripper/");
        // await tries a condition 600 times with 0.1 s between, so for at least a minute, and then
        // kills the ripper and fails the script, as nothing else would end the wait.
        const std::string script = R"sh(
            await() { for i in $(seq 600); do eval "$1" && return; sleep 0.1; done; echo "gave up: $1"; kill -9 $ripper; exit 1; }
            openbox --startup "touch $PWD/managed" >/dev/null 2>&1 &
            trap "kill $!" EXIT
            await "test -e managed"
            # Qt's plug-in for the desktop portal leaks a call that was not answered.
            export LSAN_OPTIONS=detect_leaks=0
            )sh" + drives.ShellPrefix() +
                                   " " PROGRAM_FOLDER R"sh(/vellumsong-ripper &
            ripper=$!
            await 'xdotool search --onlyvisible --name "Vellumsong CD Ripper" windowactivate --sync >/dev/null 2>&1'
            # Rip does nothing until the lookup is over, and nothing more once the rip runs.
            await 'test -d home/Music || { xdotool key alt+r; false; }'
            )sh" + commands + "\nwait $ripper";
        folder.Write("session.sh", XMem(script.begin(), script.end()));
        folder.Run("drives=$(" + drives.ShellPrefix() +
                   " printenv SIMULATED_DRIVES) env -u QT_QPA_PLATFORM " IN_X_SERVER "sh session.sh");
    }
    // The commands run while the last track is being read, which takes long.
    void ripUntilTrack1IsFinished(const std::string &commands)
    {
        // A CD has 75 frames a second, so the last track holds ten minutes of audio and is still
        // being read when the commands run.
        disc.Tracks = {{}, {.Frames = 750}, {.Frames = 45'000}};
        disc.Seed = 0;
        drives.Attach(0, "speed=10");
        // Track 1 already has its tags here but still its temporary name, so giving it the final
        // name is left to the end of the program or to the next start.
        ripUntil(R"sh(
            await 'test -n "$(find home -name "03*.tmp")"'
            await 'metaflac --show-tag=title "$(find home -name "01*.tmp")" 2>/dev/null | grep -q Song'
            )sh" +
                 commands);
    }
    void expectFinishedTracksOnly() const
    {
        EXPECT_THAT(files(), testing::HasSubstr("/01 Lantern Ferries - Song 1.flac\n"));
        EXPECT_THAT(files(), testing::Not(testing::HasSubstr(".tmp")));
        EXPECT_TRUE(audioOf(album + "01 Lantern Ferries - Song 1.flac") == disc.TrackAudio(1));
    }
};

}   // namespace

TEST_F(RipperProgram, RipsADiscAndQuits)
{
    // Ctrl+E is repeated until the cue file has left the folder of the drives, which shows that
    // the disc was ejected.
    ripUntil(R"sh(
        await 'test $(find home -name "*.flac" ! -name ".*" | wc -l) = 3'
        await 'xdotool key ctrl+e; test -z "$(ls "$drives" | grep cue$)" '
        xdotool key ctrl+q)sh");
    EXPECT_TRUE(audioOf(album + "03 Lantern Ferries - Song 3.flac") == disc.TrackAudio(3));
}

// Two processes would not know of each other's rips.
TEST_F(RipperProgram, LetsFurtherStartsOpenItsWindows)
{
    // The second start has to end by itself with success within 60 seconds, while $ripper is still
    // the first process.
    ripUntil("timeout 60 " PROGRAM_FOLDER R"sh(/vellumsong-ripper --multirip || exit 1
        await 'xdotool search --onlyvisible --name "Multi Drive Ripping Setup" >/dev/null 2>&1'
        kill $ripper)sh");
}

// The system ends programs like this at logout and shutdown.
TEST_F(RipperProgram, KeepsFinishedTracksWhenItIsTerminated)
{
    ripUntilTrack1IsFinished("kill $ripper");
    expectFinishedTracksOnly();
}

TEST_F(RipperProgram, NamesFinishedTracksAtTheNextStartIfItWasKilled)
{
    // The second process takes over $ripper, so the wait that ripUntil appends is for this one.
    ripUntilTrack1IsFinished(R"sh(
        kill -KILL $ripper
        wait $ripper
        )sh" + drives.ShellPrefix() +
                             " " PROGRAM_FOLDER R"sh(/vellumsong-ripper &
        ripper=$!
        await 'xdotool search --onlyvisible --name "Status Information" >/dev/null 2>&1'
        kill $ripper)sh");
    expectFinishedTracksOnly();
}
