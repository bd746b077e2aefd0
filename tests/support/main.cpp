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
    // No test may reach the desktop of whoever runs it, let alone switch the machine off.
    for (const char *bus : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        setenv(bus, "unix:path=/nonexistent", true);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
