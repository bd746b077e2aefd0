/*
 * Holds the status text and the two lists of log entries that the rip and the window share. One
 * mutex guards them, and the getters return copies, so a caller can go through a list while
 * further entries arrive. AddErrorInfo files its two entries under the same key, and Add merges an
 * entry with an earlier one about the same output.
 */
#include "cdrip/rip_status.h"

#include "core/settings/global_options.h"

#include <algorithm>

// Number 3 with index 2 gets the key 30002. An index must stay below this value, or the entry
// would be filed under the next number.
static constexpr uint64_t IndexesPerNumber = 10000;

XStr GetRipperProfileKey(std::wstring_view profileName)
{
    return BuildSettingsKeyPath(L"\\CDRipper\\Profiles\\") + profileName;
}

void frmMain::ClearStatus()
{
    const std::lock_guard lock(AccessErrInfo);
    _activeProfile.Clear();
    lstErrors.clear();
    lstInfo.clear();
}

void frmMain::SetStatusMessage(XStr text)
{
    const std::lock_guard lock(AccessErrInfo);
    _ripStatusMsg = std::move(text);
}

XStr frmMain::GetStatusMessage() const
{
    const std::lock_guard lock(AccessErrInfo);
    return _ripStatusMsg;
}

// The caller must hold AccessErrInfo.
void frmMain::Add(Entries &entries, uint64_t key, STErrorInfo entry)
{
    if (entry.Lines.IsEmpty())
        return;
    for (XStr &line : entry.Lines)
        line.Replace(L"\t", L"   ");
    // Several outputs can share a key, so the names decide whether it is the same entry.
    const auto [begin, end] = entries.equal_range(key);
    const auto same = std::find_if(begin, end, [&entry](const auto &other) {
        return other.second.Title == entry.Title && other.second.Source == entry.Source &&
               other.second.Destination == entry.Destination;
    });
    if (same == end) {
        entries.emplace(key, std::move(entry));
        return;
    }
    same->second.Lines.Append(entry.Lines);
    // A later plain message must not erase a verdict that was already recorded.
    if (entry.Kind != STErrorInfo::Plain)
        same->second.Kind = entry.Kind;
    same->second.HasOtherName |= entry.HasOtherName;
    same->second.WasSkipped |= entry.WasSkipped;
    same->second.KeptEarlierFile |= entry.KeptEarlierFile;
}

void frmMain::AddErrorInfo(STErrorInfo error, STErrorInfo information, uint64_t number, uint64_t index)
{
    const uint64_t key = number * IndexesPerNumber + index;
    const std::lock_guard lock(AccessErrInfo);
    Add(lstErrors, key, std::move(error));
    Add(lstInfo, key, std::move(information));
}

void frmMain::RemoveInformation(uint64_t number)
{
    const std::lock_guard lock(AccessErrInfo);
    // For number 3, this erases the keys 30000 to 39999.
    lstInfo.erase(lstInfo.lower_bound(number * IndexesPerNumber),
                  lstInfo.lower_bound((number + 1) * IndexesPerNumber));
}

std::vector<STErrorInfo> frmMain::GetErrors() const
{
    return CopyErrorInfoMap(lstErrors);
}

std::vector<STErrorInfo> frmMain::GetInformation() const
{
    return CopyErrorInfoMap(lstInfo);
}

std::vector<STErrorInfo> frmMain::CopyErrorInfoMap(const Entries &entries) const
{
    // Locked here, so callers must not hold the mutex already: it is not recursive.
    const std::lock_guard lock(AccessErrInfo);
    std::vector<STErrorInfo> list;
    for (const auto &[key, entry] : entries)
        list.push_back(entry);
    return list;
}
