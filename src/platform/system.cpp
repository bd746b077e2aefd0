/*
 * Fills in the distribution's name and version from /etc/os-release, keeping the defaults for
 * whatever is missing there.
 */
#include "platform/system.h"

#include <cstdio>
#include <fstream>

SystemVersion GetSystemVersion()
{
    SystemVersion version{PlatformName};
    std::ifstream file("/etc/os-release");
    for (std::string line; std::getline(file, line);) {
        // Without a "=", npos + 1 wraps to 0, so the value is the whole line.
        const size_t start = line.find('=') + 1;
        std::string value = line.substr(start);
        if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
            value = value.substr(1, value.size() - 2);
        // "22.04" gives 22 and 4, while "12" leaves Minor at 0.
        if (line.starts_with("PRETTY_NAME="))
            version.Description = value;
        else if (line.starts_with("VERSION_ID="))
            std::sscanf(value.c_str(), "%d.%d", &version.Major, &version.Minor);
    }
    return version;
}
