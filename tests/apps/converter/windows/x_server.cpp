/*
 * Runs the finished program from shell scripts in a real X server, which is why QT_QPA_PLATFORM
 * and WAYLAND_DISPLAY are removed from the environment. Each script prints the exit status of the
 * program, and the test looks for that text in the output.
 */
#include "support/x_server.h"
#include "../home_folder.h"

using ConverterProgram = EmptyHomeTest;

TEST_F(ConverterProgram, EndsWithTheXServer)
{
    makeSong("in/1.flac");
    // Xvfb writes the number of its display to descriptor 3, so the first loop waits until that
    // file has content before DISPLAY is set. A program that outlives the server by 60 seconds is
    // killed and would give status 137 (128 + 9) instead of 1.
    const std::string script = R"sh(
        Xvfb -displayfd 3 3> display 2> /dev/null &
        server=$!
        until [ -s display ]; do sleep 0.1; done
        export DISPLAY=:$(cat display)
        "$1" in 2> /dev/null &
        converter=$!
        until xdotool search --onlyvisible --name Batch > /dev/null 2>&1; do sleep 0.1; done
        until ls -l /proc/$converter/fd | grep -q inotify; do sleep 0.1; done   # it watches the folder
        kill $server
        timeout 60 tail --pid=$converter -f /dev/null || kill -9 $converter
        wait $converter
        echo "status $?")sh";
    home.Write("script", XMem(script.begin(), script.end()));
    EXPECT_THAT(home.Run("env -u QT_QPA_PLATFORM -u WAYLAND_DISPLAY " WITHOUT_OTHER_X_SERVERS
                         "timeout 300 sh script " PROGRAM_FOLDER "/vellumsong-converter"),
                testing::HasSubstr("status 1"));
}

// Runs the program that users start in an X server, and controls it only with the keyboard.
TEST_F(ConverterProgram, ConvertsFilesFromTheCommandLine)
{
    makeSong("in/1.flac");
    // The byte \xff is not valid UTF-8, so this name survives only if it is passed on as bytes
    // from the command line to the output file.
    makeSong("in/2 \xff.flac");
    // Keys are pressed again until the window title changes, since a key that is sent before the
    // window is ready can get lost.
    const std::string script = R"sh(
        shows() { xdotool search --onlyvisible --name "$1" > /dev/null 2>&1; }
        press() { xdotool key $1; sleep 0.3; }
        openbox > /dev/null 2>&1 &
        manager=$!
        until xdotool get_num_desktops > /dev/null 2>&1; do sleep 0.1; done
        # Qt's plug-in for the desktop portal leaks a call that was not answered.
        LSAN_OPTIONS=detect_leaks=0 "$1" in/* &
        converter=$!
        until shows Finished; do press alt+c; done
        while shows Finished; do press ctrl+q; done
        wait $converter
        echo "status $?"
        kill $manager)sh";
    home.Write("script", XMem(script.begin(), script.end()));
    EXPECT_THAT(home.Run("env -u QT_QPA_PLATFORM -u WAYLAND_DISPLAY " IN_X_SERVER
                         "timeout 300 sh script " PROGRAM_FOLDER "/vellumsong-converter"),
                testing::HasSubstr("status 0"));
    EXPECT_THAT(filesIn("."),
                testing::AllOf(testing::ContainsRegex("1\\.aif"), testing::HasSubstr("2 \xff.aif")));
}
