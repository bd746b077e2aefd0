#pragma once

#include "core/text/string_list.h"

// Settings that many windows and workers use.
namespace QXGlobalOptions
{

bool allowInternetAccess();
bool predictiveTyping();
// By default, names found online are not completed: "Otto" would become a longer name.
bool predictiveTypingAutoComplete(bool isDefault = false);
unsigned numThreads();           // how many workers run in parallel: one for each processor
XStr temporaryFolder();          // the one that the user chose for large temporary files; empty by default
XStrList standardMetaFields();   // sorted by name

}   // namespace QXGlobalOptions

constexpr const wchar_t *SettingsHive = L"HKCU";
// Returns the settings key of both applications; subkey starts with a backslash.
XStr BuildSettingsKeyPath(std::wstring_view subkey = {});
// Writes the default settings on the first start. Returns false if that fails.
bool InstallFirstRunDefaults();
