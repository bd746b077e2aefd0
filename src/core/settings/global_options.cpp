/*
 * Reads application-wide options from the settings and writes the initial values at the first
 * start. The getters keep no copy, so each call asks the settings again. The on/off options are
 * stored as negatives: 0 means that the feature is on.
 */
#include "core/settings/global_options.h"

#include "core/files/paths.h"
#include "core/settings/settings.h"

#include <thread>

namespace QXGlobalOptions
{

bool allowInternetAccess()
{
    return XRegistry::GetDWORD(L"NoInternetForDB") == 0;
}

bool predictiveTyping()
{
    return XRegistry::GetDWORD(L"Tag-NoPredictive") == 0;
}

bool predictiveTypingAutoComplete(bool isDefault)
{
    // Tells a missing value from a stored 0. With isDefault false, a stored 0 still gives true,
    // and only a missing value gives false.
    bool isUnset = false;
    const bool isOff = XRegistry::GetDWORD(L"Tag-NoPredictiveAutoComplete", nullptr, nullptr, &isUnset) != 0;
    return isUnset ? isDefault : !isOff;
}

unsigned numThreads()
{
    // hardware_concurrency returns 0 if the number is unknown.
    return std::max(std::thread::hardware_concurrency(), 1u);
}

XStr temporaryFolder()
{
    XStr folder = XRegistry::GetString(L"QxTempFileLocation");
    ExpandTildePath(folder);
    // A relative path would depend on the current folder, so it counts as unset, like an empty
    // one.
    return folder.StartsWith(L"/") ? folder : XStr();
}

XStrList standardMetaFields()
{
    XStrList fields = {
        L"Artist",
        L"Album",
        L"Title",
        L"Year",
        L"Genre",
        L"Disc",
        L"Track",
        L"Album Artist",
        L"Composer",
        L"Comment",
        L"Band",
        L"Rating",
        L"Tempo",
        L"Conductor",
        L"Orchestra",
        L"Soloists",
        L"Instrument",
        L"Period",
        L"Chorus",
        L"Label",
        L"ISRC",
        L"UPC",
        L"Compilation",
        L"Mood",
        L"Style",
        L"Copyright",
        L"Title Sort",
        L"Artist Sort",
        L"Album Artist Sort",
        L"Album Sort",
        L"SoloistsSort",
        L"ComposerSort",
        L"ConductorSort",
        L"Lyrics",
        L"Work",
        L"Movement Name",
        L"Movement Count",
        L"Movement Number",
        L"Encoded By",
        L"Catalog #",
    };
    fields.Sort(true);
    return fields;
}

}   // namespace QXGlobalOptions

XStr BuildSettingsKeyPath(std::wstring_view subkey)
{
    // No separator is inserted, so a subkey needs its own leading backslash, as in "\Tagging".
    return L"Software\\Merrowfield\\Vellumsong" + XStr(subkey);
}

bool InstallFirstRunDefaults()
{
    const struct {
        const wchar_t *Subkey;
        const wchar_t *Name;
        uint32_t Number;
    } defaults[] = {
        {L"", L"InstalledDefault", 1},
        {L"\\CDRipper\\Profiles\\(default)", L"AlbumArtFolderJPG", 1},
        {L"\\Tagging", L"Mp3TagDefault", 3},
        {L"\\Tagging", L"Mp3ID3v2UnicodeEncode", 1},
    };
    // The first entry of the table doubles as the marker of an earlier run, so it must stay first.
    // If it exists, values the user has changed since are left alone.
    if (XRegistry::ValueExists(defaults[0].Name, SettingsHive, BuildSettingsKeyPath().c_str()))
        return true;
    // One transaction for all entries: a marker stored without the others would keep them from
    // being written later.
    XRegistryTransaction transaction;
    for (const auto &[subkey, name, number] : defaults)
        transaction.SetDWORD(number, name, SettingsHive, BuildSettingsKeyPath(subkey).c_str());
    return transaction.Commit();
}
