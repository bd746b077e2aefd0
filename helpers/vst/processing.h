#pragma once

#include "plugin.h"

#include <cstdio>

struct ProtocolStreams {
    FILE *Commands;
    FILE *Replies;
};

// Answers commands until they end.
void ServeProtocol(Plugin &plugin, ProtocolStreams streams, int bits, bool isFloat);
