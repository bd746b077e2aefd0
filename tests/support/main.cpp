#include "support/main.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <map>
#include <string_view>

static auto &Entries()
{
    static std::map<std::string_view, int (*)(int, char **)> entries;
    return entries;
}

ProcessEntry::ProcessEntry(const char *argument, int (*function)(int, char **))
{
    Entries()[argument] = function;
}

int main(int argc, char **argv)
{
    for (int i = 1; i < argc; ++i)
        if (const auto entry = Entries().find(argv[i]); entry != Entries().end())
            return entry->second(argc, argv);
    // Tests must not reach the desktop of the user who runs them, because some of them request a shutdown.
    for (const char *bus : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        setenv(bus, "unix:path=/nonexistent", true);
    setenv("SANE_CONFIG_DIR", "/nonexistent", true);   // no search for scanners in the local network
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
