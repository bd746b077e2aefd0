#pragma once

// For a program that links the library: the folder, in place of the variable SIMULATED_DRIVES.
extern "C" __attribute__((visibility("default"))) void SetSimulatedDrivesFolder(const char *folder);
