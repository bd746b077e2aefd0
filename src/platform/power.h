#pragma once

#include <string>

// The session and the machine's power, through logind.

enum class PowerAction { ShutDown, Sleep, Restart, LogOut };
// May wait for the user to give a password. False when it is refused, or there is no logind.
bool RequestPowerAction(PowerAction action);

// From Acquire to its end the machine does not go to sleep by itself.
class SleepInhibitor
{
public:
    SleepInhibitor() = default;
    ~SleepInhibitor();
    SleepInhibitor(const SleepInhibitor &) = delete;
    SleepInhibitor &operator=(const SleepInhibitor &) = delete;

    bool Acquire(const std::string &application, const std::string &reason);

private:
    int descriptor_ = -1;
};
