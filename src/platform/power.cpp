#include "platform/power.h"

#include "platform/bus.h"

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

bool SleepInhibitor::Acquire(const std::string &application, const std::string &reason)
{
    Bus bus(Bus::Kind::System);
    const Bus::Message reply = bus.Call(Manager("Inhibit"), "ssss", "idle:sleep:shutdown",
                                        application.c_str(), reason.c_str(), "block");
    // The descriptor is closed with the reply, therefore it is duplicated.
    if (int lock; !lock_.isOpen() && reply && sd_bus_message_read(reply.get(), "h", &lock) > 0)
        lock_ = clFD::dupOf(lock);
    return lock_.isOpen();
}
