#include "fixture.h"
#include "support/folders.h"

using RipperProgram = RipperTest;

// Runs the program that users start in an X server, and controls it only with the keyboard.
TEST_F(RipperProgram, RipsADiscAndQuits)
{
    addToLookupServer(disc, {});
    drives.Insert(0, disc);
    folder.Run("mkdir -p home data/Qxripper && cp XRegistry data/Qxripper/");
    const std::string script = R"sh(
        await() { for i in $(seq 600); do eval "$1" && return; sleep 0.1; done; echo "gave up: $1"; kill $ripper; exit 1; }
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
        await 'test $(find home -name "*.flac" ! -name ".*" | wc -l) = 3'
        await 'xdotool key ctrl+e; test -z "$(ls "$drives" | grep cue$)" '
        xdotool key ctrl+q
        wait $ripper)sh";
    folder.Write("session.sh", XMem(script.begin(), script.end()));
    folder.Run("drives=$(" + drives.ShellPrefix() +
               " printenv SIMULATED_DRIVES) env -u QT_QPA_PLATFORM xvfb-run -a sh session.sh");
    EXPECT_TRUE(audioOf(album + "03 Lantern Ferries - Song 3.flac") == disc.TrackAudio(3));
}
