// Runs an LV2 plug-in in a separate process, so that a crash does not affect the application.
//
//   vellumsong-lv2 COMMAND [--uri URI] [--name NAME]
//
//   test                     status 0 when the plug-in can be instantiated
//   process --protocol chunked --bits N [--formattag 3]     see effects/plugins/protocol.h
//
// NAME is the name in an effect chain. Finding it requires the descriptions of all plug-ins, so the URI is
// tried first.

#include "lv2_plugin.h"
#include "plugin_host/processing.h"

#include <csignal>
#include <unistd.h>

int main(int argc, char **argv)
{
    signal(SIGXFSZ, SIG_IGN);   // so that exceeding the file size limit is an ordinary write error
    const CommandLine commandLine(argc, argv);
    if (commandLine.Command != "test" && commandLine.Command != "process")
        Fail("Usage: vellumsong-lv2 test|process [--uri URI] [--name NAME]");

    const ProtocolStreams streams = SeparateProtocolStreams();
    LV2World world;
    const LilvPlugin *found = world.FindByURI(commandLine["--uri"]);
    if (!found)
        found = world.Find(XStr::FromUTF8(commandLine["--name"]));
    if (!found)
        Fail("The LV2 plug-in is not installed: " + commandLine["--name"]);
    LV2Plugin plugin(world, found);
    if (commandLine.Command == "process") {
        ServeProtocol(plugin, streams, commandLine);
    } else {
        const Watchdog watchdog;
        plugin.Start(44100, 2);
    }
    // Many plug-ins crash or hang while they are unloaded.
    _exit(0);
}
