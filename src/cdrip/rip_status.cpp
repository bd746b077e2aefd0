#include "cdrip/rip_status.h"

#include "core/settings/global_options.h"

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

void frmMain::AddErrorInfo(STErrorInfo error, STErrorInfo information, uint64_t number, uint64_t index)
{
    const uint64_t key = number * 10000 + index;
    const std::lock_guard lock(AccessErrInfo);
    if (!error.Lines.IsEmpty())
        lstErrors.emplace(key, std::move(error));
    if (!information.Lines.IsEmpty())
        lstInfo.emplace(key, std::move(information));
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
    const std::lock_guard lock(AccessErrInfo);
    std::vector<STErrorInfo> list;
    for (const auto &[key, entry] : entries)
        list.push_back(entry);
    return list;
}
