/*
 * Copies the options between the settings store and a plain struct. load() and save() use the same
 * four value names, so a new option needs a name here and a line in both.
 */
#include "apps/converter/state/batch/options.h"

#include "core/settings/settings.h"

static constexpr const wchar_t *FavouriteFolders = L"BatchConverterFavouriteFolders";
static constexpr const wchar_t *ShowHidden = L"BatchConverterShowHidden";
static constexpr const wchar_t *ShowPackageFolders = L"BatchConverterShowPackageFolders";
static constexpr const wchar_t *StartupFolder = L"BatchConverterStartupFolder";

BatchConverterOptions BatchConverterOptions::load()
{
    const XRegistrySnapshot settings;
    BatchConverterOptions options;
    XRegistry::GetStringList(options.favouriteFolders, FavouriteFolders);
    options.showHidden = XRegistry::GetDWORD(ShowHidden) != 0;
    options.showPackageFolders = XRegistry::GetDWORD(ShowPackageFolders) != 0;
    options.startupFolder = XRegistry::GetString(StartupFolder);
    return options;
}

bool BatchConverterOptions::save() const
{
    // Groups the writes below, so that they take effect with the commit rather than one by one.
    XRegistryTransactionWeak transaction;
    XRegistry::SetStringList(favouriteFolders, FavouriteFolders);
    XRegistry::SetDWORD(showHidden, ShowHidden);
    XRegistry::SetDWORD(showPackageFolders, ShowPackageFolders);
    // An empty path is stored as the absence of the value. The commit's result alone is what
    // save() returns.
    if (startupFolder.IsEmpty())
        XRegistry::DeleteValue(StartupFolder);
    else
        XRegistry::SetString(startupFolder, StartupFolder);
    return transaction.Commit();
}
