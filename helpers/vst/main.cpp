// Loads a VST plug-in, so that no other process has to.
//
//   VSTHost-x86 COMMAND --vst PATH --vst-version 2|3
//
//   test                     status 0 when the plug-in loads
//   has-editor               status 0 when its editor can be shown
//   configure --data FILE    shows the editor with the state in the file; closing the window saves it there
//   process --protocol chunked --bits N [--formattag 3]     see effects/plugins/vst/protocol.h

#include "editor_window.h"
#include "effects/plugins/vst/protocol.h"
#include "plugin.h"
#include "processing.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include <fcntl.h>
#include <unistd.h>

// In builds with the address sanitizer: how plug-ins free their memory is not our concern.
extern "C" const char *__asan_default_options()
{
    return "detect_leaks=0:alloc_dealloc_mismatch=0:new_delete_type_mismatch=0";
}

namespace
{

// Moves the protocol to descriptors of its own. What a plug-in prints then goes to the standard error.
ProtocolStreams TakeStandardStreams()
{
    const ProtocolStreams streams = {fdopen(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3), "r"),
                                     fdopen(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3), "w")};
    if (!streams.Commands || !streams.Replies || !std::freopen("/dev/null", "r", stdin) ||
        dup2(STDERR_FILENO, STDOUT_FILENO) < 0)
        Fail("Could not set up the standard streams");
    return streams;
}

void Configure(Plugin &plugin, const std::string &title, const std::string &dataFile)
{
    if (!HasDisplay())
        Fail("There is no X11 display for the editor");
    EditorWindow window(title);
    {
        const Watchdog watchdog;
        std::ifstream file(dataFile, std::ios::binary);
        if (const std::string state(std::istreambuf_iterator<char>(file), {}); !state.empty())
            plugin.SetState(state);
        plugin.Start(44100, 2);
        plugin.OpenEditor(window);
    }
    window.Run([&] { plugin.Idle(); });

    const Watchdog watchdog;
    plugin.Idle();   // hands over the last edits
    std::ofstream file(dataFile, std::ios::binary);
    if (!(file << plugin.GetState()).flush())
        Fail("Could not write " + dataFile);
    // The window must outlive the editor in it, and with that the program.
    _exit(0);
}

}   // namespace

int main(int argc, char **argv)
{
    const std::string command = argc > 1 ? argv[1] : "";
    std::map<std::string, std::string> options;
    for (int i = 2; i + 1 < argc; i += 2)
        options[argv[i]] = argv[i + 1];
    const std::string path = options["--vst"], version = options["--vst-version"];
    if (path.empty() || (version != "2" && version != "3"))
        Fail("Usage: VSTHost-x86 test|has-editor|configure|process --vst PATH --vst-version 2|3");

    const ProtocolStreams streams = TakeStandardStreams();
    std::unique_ptr<Plugin> plugin;
    {
        const Watchdog watchdog;
        plugin = version == "2" ? LoadVST2(path) : LoadVST3(path);
        if (command == "has-editor")
            _exit(HasDisplay() && plugin->HasEditor() ? 0 : VSTNoEditorStatus);
    }
    if (command == "configure")
        Configure(*plugin, std::filesystem::path(path).stem(), options["--data"]);
    else if (command == "process" && options["--protocol"] == "chunked")
        ServeProtocol(*plugin, streams, std::atoi(options["--bits"].c_str()), options["--formattag"] == "3");
    else if (command != "test")
        Fail("Unknown command or protocol");
    // Many plug-ins crash or hang while they are unloaded.
    _exit(0);
}
