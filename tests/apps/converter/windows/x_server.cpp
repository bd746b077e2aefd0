#include "support/x_server.h"
#include "../home_folder.h"

using ConverterProgram = EmptyHomeTest;

// Runs the program that users start in an X server, and controls it only with the keyboard.
TEST_F(ConverterProgram, ConvertsFilesFromTheCommandLine)
{
    makeSong("in/1.flac");
    makeSong("in/2 \xff.flac");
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
