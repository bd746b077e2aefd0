#include "apps/ripper/state/options/storage.h"

#include "cdrip/rip_settings.h"
#include "core/settings/global_options.h"
#include "ui/pages/tables/stored_settings.h"

namespace
{

constexpr const wchar_t *NoArtFile = L"(none)";

// Returns an empty text for an option of the drive if there is no drive.
XStr keyOf(const Field &field, const OptionsTarget &target)
{
    static const XStrList applicationOptions = {L"NoTrackTechnical", L"PreventHTOA", L"NoDeemphasis",
                                                L"QxCacheMaxSize1", L"CD-CDDBServer2"};
    if (isDriveOption(field.id))
        return target.drive ? target.drive->registryPath() : XStr();
    return applicationOptions.Find(field.id) ? BuildSettingsKeyPath() : target.profile.registryKey();
}

Value load(const Field &field, const XStr &key)
{
    Value value = key.IsEmpty() ? field.initial : readSettings({{}, {field}}, key)[field.id];
    if (value.text().IsEmpty() || (field.storedAs == StoredAs::Number && value.real() < field.range.minimum))
        value = field.initial;
    return field.kind == FieldKind::Text && field.storedAs == StoredAs::Number
               ? Value(field.unlistedTitle(value.integer()))
               : value;
}

Value loadArtFileName(const CDRipperProfile &profile)
{
    const XStr name = LoadAlbumArtName(profile.registryKey());
    return name.IsEmpty() ? XStr(NoArtFile) : name;
}

bool storeArtFileName(const XStr &name, const XStr &key)
{
    return XRegistry::SetString(name == NoArtFile ? XStr() : name, L"AlbumArtStr", SettingsHive,
                                key.c_str()) &&
           XRegistry::SetDWORD(0, L"AlbumArtFolderJPG", SettingsHive, key.c_str());
}

}   // namespace

bool isDriveOption(const XStr &id)
{
    static const XStrList driveOptions = {L"RipSpeed",          L"RipSpeedSecurePass2",
                                          L"RipSpeedSecureBad", L"SpinUpTime",
                                          L"SpinDownAfter",     L"OverRead",
                                          L"DriveCacheKB",      L"UseC2",
                                          L"UseC2Safe",         HasDriveId};
    return driveOptions.Find(id);
}

Values loadOptions(const PageTable &table, const OptionsTarget &target)
{
    const XRegistrySnapshot snapshot;
    Values values;
    values.set(HasDriveId, target.drive.has_value());
    for (const Field &field : table.fields)
        if (field.storedAs != StoredAs::None)
            values.set(field.id, field.id == L"AlbumArtStr" ? loadArtFileName(target.profile)
                                                            : load(field, keyOf(field, target)));
    return values;
}

bool commitOptions(const PageTable &table, const OptionsTarget &target, Values values)
{
    const Values loaded = loadOptions(table, target);
    if (table.find(L"UltraMaxPasses") && values != loaded)
        for (const wchar_t *id : {L"UltraMinPasses", L"UltraFinishAfterCleanPasses"})
            values.set(id, std::min(values[id].integer(), values[L"UltraMaxPasses"].integer()));
    // The page shows one speed for all readings. Those of Secure that were given another one keep it.
    if (table.find(L"RipSpeed"))
        for (const wchar_t *id : {L"RipSpeedSecurePass2", L"RipSpeedSecureBad"})
            if (loaded[id].integer() == 0 || loaded[id] == loaded[L"RipSpeed"])
                values.set(id, values[L"RipSpeed"]);
    XRegistryTransactionWeak transaction;
    for (const Field &field : table.fields) {
        const XStr key = keyOf(field, target);
        if (field.storedAs == StoredAs::None || key.IsEmpty() || values[field.id] == loaded[field.id])
            continue;
        if (field.typedNumber) {
            const std::optional<int64_t> number = field.numberForTyped(values[field.id]);
            if (!number)
                continue;   // the page has told the user
            values.set(field.id, *number);
        }
        const bool stored = field.id == L"AlbumArtStr" ? storeArtFileName(values[field.id].text(), key)
                                                       : writeSettings({{}, {field}}, values, key);
        if (!stored)
            return false;
    }
    return transaction.Commit();
}
