#pragma once

#include "core/text/string_list.h"

// The CD ripper, which is an application of its own.

XStr findRipper();   // beside this program, else on the path; empty when it is not installed
// Starts it, to outlive this process, unless it is of another version. Waits for the program to tell its
// version: not for the main thread. Returns what to tell the user; nothing when it runs.
XStr startRipper(const XStr &path, const XStrList &arguments = {});
