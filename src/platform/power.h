#pragma once

#include "platform/descriptor_owners.h"

#include <string>

// Functions for the session and the power state, using systemd-logind.

enum class PowerAction { ShutDown, Sleep, Restart, LogOut };
// May wait for the user to enter a password. Returns false if the action is denied or logind is missing.
bool RequestPowerAction(PowerAction action);

// Keeps the computer from sleeping and from being shut down, from the call of Acquire until the object is
// destroyed.
class SleepInhibitor
{
public:
    bool Acquire(const std::string &application, const std::string &reason);

private:
    clFD lock_;
};
