#pragma once

#include "core/text/text.h"

// Stores passwords in the desktop's Secret Service and never in a file. Both functions wait if the user has
// to unlock the keyring; an abort of the thread ends the wait.

// Returns an empty text if there is no such password or no Secret Service.
XStr ReadCredential(std::wstring_view name);
// An empty secret removes the entry. If the function returns false, the password was not stored, and the
// caller must inform the user.
[[nodiscard]] bool WriteCredential(std::wstring_view name, std::wstring_view secret);
