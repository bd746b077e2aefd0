/*
 * Keeps each profile as a JSON text file in one folder, and the name of the default profile in the
 * settings. Loading, saving and deleting all find the file through profilePath(), which puts the
 * name through storedName(), so they agree on the file even if the name had to be adapted. When
 * loading, a file that doesn't exist is an ordinary result, while one that can't be opened or
 * holds no JSON object throws.
 */
#include "apps/converter/state/batch/profile.h"

#include "apps/converter/state/batch/roots.h"
#include "core/application.h"
#include "core/exceptions.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/settings/settings.h"

namespace
{

constexpr const wchar_t *DefaultProfileSetting = L"BatchConverterDefaultProfile";
// 512 << 20 is 536,870,912 bytes, or 512 MiB.
constexpr int64_t MaxFileSize = 512 << 20;

XStr profilesFolder()
{
    const XStr folder = GetAppFolderPath(L"BatchProfiles");
    (void)CreateFolderPath(folder, 0700);   // writing a profile then fails, and reports it
    return folder;
}

XStr profilePath(const XStr &name)
{
    return AppendPathComponent(profilesFolder(), ZKTBatchConverterProfile::storedName(name) + L".txt");
}

}   // namespace

XStrList ZKTBatchConverterProfile::listProfileNames()
{
    XStrList names;
    for (XFindFile file(L"*.txt", profilesFolder()); file.FindNext();)
        if (!file.IsDirectory())
            names.Add(GetFileTitle(file));
    names.Sort(true);
    return names;
}

// Surrounding blanks are dropped, so "  Rock " becomes "Rock", while "Rock/Pop" gives an empty
// result because the slash would name a subfolder.
XStr ZKTBatchConverterProfile::storedName(const XStr &name)
{
    XStr trimmed = name;
    trimmed.Trim();
    if (trimmed.IsEmpty() || trimmed.Contains(L"/"))
        return {};
    const XStr file = MakeSafePath(trimmed + L".txt");
    // listProfileNames() searches for *.txt, so a name whose file would lose this ending is
    // refused.
    return file.EndsWith(L".txt") ? GetFileTitle(file) : XStr();
}

std::optional<ZKTBatchConverterProfile> ZKTBatchConverterProfile::profileByName(const XStr &name)
{
    const XStr path = profilePath(name);
    XFile file;
    if (!file.OpenRead(path)) {
        // Must follow the failed opening directly, since another call could overwrite errno.
        if (errno == ENOENT)
            return std::nullopt;
        throw KL::file_access_error(GetLastErrorText().ToUTF8());
    }
    const std::optional<XJSON::AnyType> document = XJSON::ReadOpenFile(file, MaxFileSize);
    if (!document || document->GetType() != XJSON::Type::Object)
        throw KL::file_access_error("The file is damaged.");
    const XJSON::Object &members = document->AsObject();
    ZKTBatchConverterProfile profile;
    profile.name = name;
    // Goes through the fields that the filter knows, not those in the file, so unknown fields in
    // the file are ignored.
    for (const XStr &field : ZKTFileFilter::filterNames()) {
        std::set<XStr> excluded;
        for (const XJSON::AnyType &value : members.Get(L"filters").AsObject().Get(field).AsArray())
            if (value.GetType() == XJSON::Type::String)
                excluded.insert(value.AsString());
        profile.filter.setFilterMeta(field, std::move(excluded));
    }
    const XJSON::AnyType &saveSelection = members.Get(L"saveSelection");
    // Only an explicit false turns this off; a missing member or one of another type counts as
    // true.
    profile.saveSelection = saveSelection.GetType() != XJSON::Type::Boolean || saveSelection.AsBoolean();
    // The filter is already loaded here, but the selection and the folder identities stay empty.
    if (!profile.saveSelection)
        return profile;
    profile.selection = BatchSelection::fromJSON(members.Get(L"selection").AsObject());
    for (const auto &[folder, identity] : members.Get(L"folderIdentities").AsObject())
        profile.folderIdentities[folder] = identity.AsString();
    // The folder may have become a link to another disk. The tree shows its target.
    const XStr music = GetKnownFolder(KnownFolder::Music);
    profile.selection.moveFolders({{music.Text(), normalizeFolderPath(music).Text()}});
    return profile;
}

XStr ZKTBatchConverterProfile::defaultProfile()
{
    const XStr name = XRegistry::GetString(DefaultProfileSetting);
    return name.IsEmpty() ? XStr(LastUsed) : name;
}

bool ZKTBatchConverterProfile::setDefaultProfile(const XStr &name)
{
    // LastUsed is stored as the absence of the value, which defaultProfile() turns back into
    // LastUsed. NoneSelected is stored like a name.
    return name.IsEmpty() || name == LastUsed ? XRegistry::DeleteValue(DefaultProfileSetting)
                                              : XRegistry::SetString(name, DefaultProfileSetting);
}

bool ZKTBatchConverterProfile::save(const XStrList &roots) const
{
    if (name.IsEmpty())
        return true;
    XJSON::Object members;
    XJSON::Object &filters = members.AddObject(L"filters");
    for (const auto &[field, excluded] : filter.entries()) {
        XJSON::Array &values = filters.AddArray(field);
        for (const XStr &value : excluded)
            values.Add(value);
    }
    // Written even if it is false, because profileByName() takes a missing member for true.
    members.Add(L"saveSelection", saveSelection);
    // The member is left out if the selection is not to be saved, or if toJSON() returns nothing
    // for these roots.
    if (std::optional<XJSON::Object> marks = saveSelection ? selection.toJSON(roots) : std::nullopt)
        members.Add(L"selection", std::move(*marks));
    if (saveSelection && !folderIdentities.empty()) {
        XJSON::Object &identities = members.AddObject(L"folderIdentities");
        for (const auto &[folder, identity] : folderIdentities)
            identities.Add(folder, identity);
    }
    return XJSON::WriteFile(profilePath(name), std::move(members));
}

bool ZKTBatchConverterProfile::deleteProfile() const
{
    // A file that is already gone counts as deleted, so a profile that was never saved can be
    // deleted too.
    return name.IsEmpty() || DeleteFile(profilePath(name)) || errno == ENOENT;
}
