#pragma once

#include "core/text/string_list.h"

// The CD ripper is a separate application.

XStr findRipper();   // in the folder of this program or in PATH; empty if it is not installed
// Starts the ripper as a process that continues when this one ends, unless its version differs from ours.
// Waits until the ripper has printed its version, so don't call this on the main thread. Returns a message
// for the user, or an empty text on success.
XStr startRipper(const XStr &path, const XStrList &arguments = {});
