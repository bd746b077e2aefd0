#pragma once

// Programs that link the library can set the folder here instead of in the variable SIMULATED_DRIVES.
extern "C" __attribute__((visibility("default"))) void SetSimulatedDrivesFolder(const char *folder);
