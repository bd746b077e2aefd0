#pragma once

#include <map>
#include <string>

// COMMAND --name value --name value …
struct CommandLine {
    CommandLine(int argc, char **argv);
    std::string operator[](const std::string &name) const;   // empty when it is absent

    std::string Command;
    std::map<std::string, std::string> Options;
};
