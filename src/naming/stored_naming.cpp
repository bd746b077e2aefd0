// Loads and saves namings in the settings.

#include "core/settings/global_options.h"
#include "naming/file_naming.h"

#include <ranges>

namespace
{

// Separates folder and pattern within one recent entry. loadRecentList accepts an entry only if it
// splits into exactly two parts.
constexpr std::wstring_view RecentDelimiter = L"{_._}";
constexpr std::wstring_view RecentBookmarks = L"zKTLastFolderBookmarks";
// The entries are numbered from 0 to 9. Saving and loading must use the same limit, because saving
// also clears the numbers it doesn't need.
constexpr int MaxRecentNamings = 10;

XStr RecentName(int index)
{
    return XStr::Printf(L"zKTLastFolder-%u", index);
}

}   // namespace

// Missing or empty values leave the defaults of a new ZKTFileNaming in place, so a key without any
// settings can be read, too.
ZKTFileNaming ZKTFileNaming::fromRegKey(const XStr &key)
{
    const auto text = [&key](const wchar_t *name) {
        return XRegistry::GetString(name, SettingsHive, key.c_str());
    };
    ZKTFileNaming naming;
    const XStr folder = text(L"ZKTUserFolderStr");
    XMem bookmark;
    // A stored bookmark takes precedence, with the folder text passed along. The text alone is
    // used only if there is no bookmark.
    if (XRegistry::GetBinary(L"ZKTUserFolderData", bookmark, SettingsHive, key.c_str()))
        naming.destination =
            ZKTLocationDescriptor::withBookmark(bookmark, text(L"ZKTUserFolderFriendlyName"), folder);
    else if (!folder.IsEmpty())
        naming.destination = ZKTLocationDescriptor::withURL(folder);
    if (const XStr pattern = text(L"ZKTDynamicNaming"); !pattern.IsEmpty())
        naming.dynamicFormat = pattern;
    // As an unsigned number, a negative value becomes large. One comparison thus rejects it
    // together with types above Parent: -1 turns into 4294967295 and results in SameFolder.
    const auto type = static_cast<uint32_t>(XRegistry::GetDWORD(L"ZKTUserFolder", SettingsHive, key.c_str()));
    naming.fileNamingType = type <= Parent ? static_cast<Type>(type) : SameFolder;
    naming.convertToR16Dynamic();
    return naming;
}

// Only adds changes to the transaction. The caller has to commit it.
void ZKTFileNaming::serializeToRegKey(const XStr &key, XRegistryTransaction &transaction) const
{
    const auto setText = [&](const wchar_t *name, const XStr &text) {
        // Deleting the value keeps the text of an earlier destination from being read back later.
        if (text.IsEmpty())
            transaction.DeleteValue(name, SettingsHive, key.c_str());
        else
            transaction.SetString(text, name, SettingsHive, key.c_str());
    };
    const XMem bookmark = destination ? destination->bookmark() : XMem();
    setText(L"ZKTUserFolderStr", destination ? destination->url() : XStr());
    setText(L"ZKTUserFolderFriendlyName", destination ? destination->friendlyName() : XStr());
    // An old bookmark must not remain, since fromRegKey would prefer it to the new folder.
    if (bookmark.empty())
        transaction.DeleteValue(L"ZKTUserFolderData", SettingsHive, key.c_str());
    else
        transaction.SetBinary(L"ZKTUserFolderData", bookmark.data(), bookmark.size(), SettingsHive,
                              key.c_str());
    transaction.SetString(dynamicFormat, L"ZKTDynamicNaming", SettingsHive, key.c_str());
    transaction.SetDWORD(fileNamingType, L"ZKTUserFolder", SettingsHive, key.c_str());
}

std::vector<ZKTFileNaming> ZKTFileNaming::loadRecentList()
{
    std::vector<ZKTFileNaming> namings;
    XStrList bookmarks;
    // All entries share this one list, from which withRecentFolder gets what belongs to a folder.
    XRegistry::GetStringList(bookmarks, RecentBookmarks, SettingsHive, BuildSettingsKeyPath().c_str());
    for (int i = 0; i < MaxRecentNamings; ++i) {
        const XStrList parts(
            XRegistry::GetString(RecentName(i), SettingsHive, BuildSettingsKeyPath().c_str()),
            RecentDelimiter);
        // Unused numbers give no two parts and are skipped rather than ending the loop, so gaps do
        // no harm.
        if (parts.Count() != 2 || parts[0].EndsWith(L"(null)"))
            continue;
        ZKTFileNaming &naming = namings.emplace_back();
        naming.fileNamingType = Dynamic;
        naming.destination = ZKTLocationDescriptor::withRecentFolder(parts[0], bookmarks);
        naming.dynamicFormat = parts[1];
    }
    return namings;
}

// Saves the destination and the format, but not the type: loadRecentList sets Dynamic for each
// entry. The list is expected to start with the most recent naming. Returns the result of the
// commit.
bool ZKTFileNaming::saveRecentList(const std::vector<ZKTFileNaming> &namings)
{
    const XStr key = BuildSettingsKeyPath();
    XRegistryTransaction transaction;
    XStrList bookmarks;
    for (const ZKTFileNaming &naming : namings | std::views::reverse)   // the most recent one counts
        if (naming.destination)
            naming.destination->updateIn(bookmarks);
    transaction.SetStringList(bookmarks, RecentBookmarks, SettingsHive, key.c_str());
    int count = 0;
    // Namings without a folder don't use up a number, so the saved entries are numbered without
    // gaps. Those beyond the limit are left out.
    for (const ZKTFileNaming &naming : namings)
        if (count < MaxRecentNamings && naming.destination && !naming.destination->url().IsEmpty())
            transaction.SetString(naming.destination->url() + RecentDelimiter + naming.dynamicFormat,
                                  RecentName(count++), SettingsHive, key.c_str());
    // With three entries saved, this removes numbers 3 to 9, which a longer list may have left
    // behind.
    while (count < MaxRecentNamings)
        transaction.DeleteValue(RecentName(count++), SettingsHive, key.c_str());
    return transaction.Commit();
}
