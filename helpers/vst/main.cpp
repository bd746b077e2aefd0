// Runs a VST plug-in in a separate process, so that a crash does not affect the application.
//
//   VSTHost-x86 COMMAND --vst PATH --vst-version 2|3
//
//   test                     status 0 when the plug-in loads
//   has-editor               status 0 when its editor can be shown
//   configure --data FILE    shows the editor with the state in the file; closing the window saves it there
//   process --protocol chunked --bits N [--formattag 3]     see effects/plugins/protocol.h

#include "editor_window.h"
#include "effects/plugins/protocol.h"
#include "plugin_host/processing.h"
#include "vst_plugin.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>

#include <unistd.h>

namespace
{

void Configure(VSTPlugin &plugin, const std::string &title, const std::string &dataFile)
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
    plugin.Idle();   // passes the last edits to the plug-in
    std::ofstream file(dataFile, std::ios::binary);
    if (!(file << plugin.GetState()).flush())
        Fail("Could not write " + dataFile);
    // The window must not be destroyed before the editor in it, so the program ends here.
    _exit(0);
}

}   // namespace

int main(int argc, char **argv)
{
    signal(SIGXFSZ, SIG_IGN);   // so that exceeding the file size limit is an ordinary write error
    const CommandLine commandLine(argc, argv);
    const std::string command = commandLine.Command;
    const std::string path = commandLine["--vst"], version = commandLine["--vst-version"];
    if (path.empty() || (version != "2" && version != "3"))
        Fail("Usage: VSTHost-x86 test|has-editor|configure|process --vst PATH --vst-version 2|3");

    const ProtocolStreams streams = SeparateProtocolStreams();
    std::unique_ptr<VSTPlugin> plugin;
    {
        const Watchdog watchdog;
        plugin = version == "2" ? LoadVST2(path) : LoadVST3(path);
        if (command == "has-editor")
            _exit(HasDisplay() && plugin->HasEditor() ? 0 : VSTNoEditorStatus);
    }
    if (command == "configure")
        Configure(*plugin, std::filesystem::path(path).stem(), commandLine["--data"]);
    else if (command == "process")
        ServeProtocol(*plugin, streams, commandLine);
    else if (command != "test")
        Fail("Unknown command");
    // Many plug-ins crash or hang while they are unloaded.
    _exit(0);
}
