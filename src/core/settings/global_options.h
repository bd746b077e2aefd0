#pragma once

#include "core/text/string_list.h"

// What many windows and workers ask of the settings.
namespace QXGlobalOptions
{

bool allowInternetAccess();
bool predictiveTyping();
bool predictiveTypingAutoComplete();
unsigned numThreads();           // as many workers run at once
XStrList standardMetaFields();   // in alphabetical order

}   // namespace QXGlobalOptions

constexpr const wchar_t *SettingsHive = L"HKCU";
// The key of both applications; a sub-key begins with a backslash.
XStr BuildSettingsKeyPath(std::wstring_view subkey = {});
// Fills a new store, once. False when it could not be written.
bool InstallFirstRunDefaults();
