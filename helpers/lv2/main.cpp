// Loads an LV2 plug-in, so that no other process has to.
//
//   vellumsong-lv2 COMMAND [--uri URI] [--name NAME]
//
//   test                     status 0 when the plug-in can be instantiated
//   process --protocol chunked --bits N [--formattag 3]     see effects/plugins/protocol.h
//
// The name is that which a chain keeps. Finding it means reading the descriptions of other plug-ins too, so
// the URI comes first.

#include "lv2_plugin.h"
#include "plugin_host/processing.h"

#include <csignal>
#include <unistd.h>

int main(int argc, char **argv)
{
    signal(SIGXFSZ, SIG_IGN);   // a file that outgrows its limit is an error, as a full disk is
    const CommandLine commandLine(argc, argv);
    if (commandLine.Command != "test" && commandLine.Command != "process")
        Fail("Usage: vellumsong-lv2 test|process [--uri URI] [--name NAME]");

    const ProtocolStreams streams = TakeStandardStreams();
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
