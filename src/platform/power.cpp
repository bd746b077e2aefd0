#include "platform/power.h"

#include "platform/bus.h"

#include <fcntl.h>
#include <unistd.h>

static Bus::Method Manager(const char *name)
{
    return {"org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager", name};
}

bool RequestPowerAction(PowerAction action)
{
    Bus bus(Bus::Kind::System, std::chrono::minutes(2));
    constexpr int mayAskForPassword = true;
    switch (action) {
    case PowerAction::ShutDown:
        return bus.Call(Manager("PowerOff"), "b", mayAskForPassword) != nullptr;
    case PowerAction::Sleep:
        return bus.Call(Manager("Suspend"), "b", mayAskForPassword) != nullptr;
    case PowerAction::Restart:
        return bus.Call(Manager("Reboot"), "b", mayAskForPassword) != nullptr;
    case PowerAction::LogOut:
        // "auto" means the caller's session. For programs outside a session it is the user's graphical one.
        return bus.Call(Manager("TerminateSession"), "s", "auto") != nullptr;
    }
    return false;
}

SleepInhibitor::~SleepInhibitor()
{
    if (descriptor_ >= 0)
        close(descriptor_);
}

bool SleepInhibitor::Acquire(const std::string &application, const std::string &reason)
{
    Bus bus(Bus::Kind::System);
    const Bus::Message reply = bus.Call(Manager("Inhibit"), "ssss", "idle:sleep:shutdown",
                                        application.c_str(), reason.c_str(), "block");
    // The descriptor is closed with the reply, therefore it is duplicated, with close-on-exec for the
    // workers.
    if (int lock; descriptor_ < 0 && reply && sd_bus_message_read(reply.get(), "h", &lock) > 0)
        descriptor_ = fcntl(lock, F_DUPFD_CLOEXEC, 3);
    return descriptor_ >= 0;
}
