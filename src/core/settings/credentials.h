#pragma once

#include "core/text/text.h"

// Passwords, kept by the desktop's Secret Service and never in a file of ours. Both functions may wait while
// the desktop asks the user to unlock the keyring; an abort of the thread ends the wait.

// Empty when there is none, or no store to ask.
XStr ReadCredential(std::wstring_view name);
// An empty secret removes the entry. False when it was not stored: the user has to be told.
[[nodiscard]] bool WriteCredential(std::wstring_view name, std::wstring_view secret);
