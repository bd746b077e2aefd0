/*
 * Splits the arguments into a command and pairs; a last name without a value is dropped, and
 * repeated names keep the last value.
 */
#include "plugin_host/command_line.h"

CommandLine::CommandLine(int argc, char **argv) : Command(argc > 1 ? argv[1] : "")
{
    for (int i = 2; i + 1 < argc; i += 2)
        Options[argv[i]] = argv[i + 1];
}

std::string CommandLine::operator[](const std::string &name) const
{
    const auto found = Options.find(name);
    return found == Options.end() ? "" : found->second;
}
