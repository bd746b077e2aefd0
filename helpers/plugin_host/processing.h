#pragma once

#include "plugin_host/command_line.h"
#include "plugin_host/plugin.h"

#include <cstdio>

struct ProtocolStreams {
    FILE *Commands;
    FILE *Replies;
};

// Moves the protocol to separate descriptors. Text that a plug-in prints is then written to the standard
// error.
ProtocolStreams SeparateProtocolStreams();

// Implements the command "process --protocol chunked --bits N [--formattag 3]": processes the commands of the
// protocol until the input ends.
void ServeProtocol(Plugin &plugin, ProtocolStreams streams, const CommandLine &commandLine);
