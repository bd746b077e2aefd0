#pragma once

#include "plugin_host/command_line.h"
#include "plugin_host/plugin.h"

#include <cstdio>

struct ProtocolStreams {
    FILE *Commands;
    FILE *Replies;
};

// Moves the protocol to descriptors of its own. What a plug-in prints then goes to the standard error.
ProtocolStreams TakeStandardStreams();

// The command "process --protocol chunked --bits N [--formattag 3]": answers commands until they end.
void ServeProtocol(Plugin &plugin, ProtocolStreams streams, const CommandLine &commandLine);
