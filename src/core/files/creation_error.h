#pragma once

#include "core/text/text.h"

// FAT, exFAT and NTFS refuse some characters, and a dot or blank at the end. Returns the refused character of
// a name, or 0.
wchar_t FindCharacterRefusedByWindows(std::wstring_view name);
// Explains from errno why a file or folder could not be created. Some file systems refuse certain characters
// in names with a misleading errno; the text then names the character.
XStr GetCreationErrorText(const XStr &path);
// For a destination whose volume is not mounted. The text starts with UnmountedMessage.
constexpr std::wstring_view UnmountedMessage = L"Could not access destination folder '";
XStr FormatUnmountedError(const XStr &path);
