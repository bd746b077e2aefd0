/*
 * Reads and writes encoder profiles as keys of the settings, and converts between profile names
 * and the encoder names within them. Fetching fills the output settings from the key and then
 * takes a snapshot of what saving them would write. A later save takes another snapshot and
 * commits only the difference between the two. Both snapshots come from saveToRegistry, so a
 * setting that is missing there is never saved. A borrowed output location is kept apart from the
 * profile's own, which is the one that gets written.
 */
#include "conversion/profile.h"

#include "core/settings/global_options.h"

// Earlier versions didn't store this, so that their profiles keep their locations.
constexpr const wchar_t *LocationTakenOver = L"ZKTUserFolderTakenOver";

static XStr RootPath()
{
    return BuildSettingsKeyPath(L"\\zKTCodec");
}

static XStr FrontendPath(const XStr &profile)
{
    return profile + L"\\encFrontendData";
}

XStr ZKTProfile::storableName(XStr name)
{
    name.Replace(L"\"", L"''");
    name.Replace(L"\\", L"/");
    return name;
}

// With storableName applied, the only double quotes from the user's part are gone, so the last
// pair encloses the encoder. "Car" and "AIFF" give: Car "AIFF".
XStr ZKTProfile::userProfileNameFor(const XStr &userName, const XStr &encoder)
{
    return storableName(userName) + L" \"" + encoder + L"\"";
}

// The key of a batch profile's copy lies below that of the profile itself, so deleting the latter
// removes both. Only the batch name is converted here; profileName has to be storable already.
XStr ZKTProfile::regPath() const
{
    const XStr path = RootPath() + L"\\" + profileName;
    return batchProfileName.IsEmpty() ? path : path + L"\\" + storableName(batchProfileName);
}

XStrList ZKTProfile::listStored()
{
    XStrList names;
    XRegistry::EnumerateSubkeys(SettingsHive, RootPath().c_str(), names);
    return names;
}

ZKTProfile ZKTProfile::fetchFromRegistry(const XStr &profileName, const XStr &batchProfileName)
{
    ZKTProfile profile;
    profile.profileName = profileName;
    profile.batchProfileName = batchProfileName;
    const XStr key = profile.regPath();
    const auto text = [&key](const wchar_t *name) {
        return XRegistry::GetString(name, SettingsHive, key.c_str());
    };
    profile.output.encoder = profileName;
    if (profile.isUserProfile()) {
        // For the name Car "AIFF", this cuts off the final quote. The last one left is at index 4,
        // so the encoder is the text from index 5.
        const XStr open = profileName.Left(profileName.Length() - 1);
        profile.output.encoder = open.Mid(open.ReverseFindChar(L'"') + 1);
    }
    profile.output.encoderArgsV2.strArgs = text(L"zKT_CLI");
    profile.output.encoderArgsV2.customFormatExt = text(L"zKT_CustomExt");
    profile.fetchFrontendData();
    profile.output.dspEffects = ParseDSPChain(text(L"ZKTDSPEffects"));
    profile.output.fileNaming = ZKTFileNaming::fromRegKey(key);
    profile.output.updateNamingVariables();
    // The order matters: hasOwnLocation depends on wasStored_, and the snapshot includes the flag
    // that is derived from hasOwnLocation.
    profile.wasStored_ = profile.isStored();
    profile.hasOwnLocation =
        profile.wasStored_ && XRegistry::GetDWORD(LocationTakenOver, SettingsHive, key.c_str()) == 0;
    profile.rememberStored();
    return profile;
}

void ZKTProfile::fetchOwnLocation()
{
    const ZKTProfile stored = fetchFromRegistry(profileName, batchProfileName);
    if (!stored.hasOwnLocation)
        return;
    output.fileNaming = stored.output.fileNaming;
    hasOwnLocation = true;
}

void ZKTProfile::borrowLocation(const ZKTFileNaming &other)
{
    // Only the first borrowing keeps a copy. A second one would otherwise replace the profile's
    // own location with the one borrowed before.
    if (!ownLocation_)
        ownLocation_ = output.fileNaming;
    output.fileNaming.setLocation(other);
}

void ZKTProfile::keepLocation()
{
    ownLocation_.reset();
    hasOwnLocation = true;
}

ZKTProfile ZKTProfile::withDefaults(const XStr &profileName, const XStr &batchProfileName)
{
    ZKTProfile profile = fetchFromRegistry(profileName, batchProfileName);
    profile.stored_.reset();
    return profile;
}

static XStrList StoredFrontendNames(const XStr &key)
{
    XStrList names;
    XRegistry::EnumerateValues(SettingsHive, key.c_str(), names);
    return names;
}

void ZKTProfile::fetchFrontendData()
{
    const XStr key = FrontendPath(regPath());
    for (const XStr &name : StoredFrontendNames(key))
        output.encoderArgsV2.frontendData[name] = XRegistry::GetString(name, SettingsHive, key.c_str());
}

// Only adds edits to the transaction; the caller commits them, or applies them to an empty object
// for a snapshot.
void ZKTProfile::saveToRegistry(XRegistryTransaction &transaction) const
{
    const XStr key = regPath();
    const QXEncoderArgs &args = output.encoderArgsV2;
    transaction.SetString(args.strArgs, L"zKT_CLI", SettingsHive, key.c_str());
    if (args.customFormatExt.IsEmpty())
        transaction.DeleteValue(L"zKT_CustomExt", SettingsHive, key.c_str());
    else
        transaction.SetString(args.customFormatExt, L"zKT_CustomExt", SettingsHive, key.c_str());
    const XStr frontendKey = FrontendPath(key);
    // Options that the encoder's frontend no longer has would otherwise come back with the next
    // fetch.
    for (const XStr &name : StoredFrontendNames(frontendKey))
        if (!args.frontendData.contains(name))
            transaction.DeleteValue(name, SettingsHive, frontendKey.c_str());
    for (const auto &[name, value] : args.frontendData)
        transaction.SetString(value, name, SettingsHive, frontendKey.c_str());
    transaction.SetString(WriteDSPChain(output.dspEffects), L"ZKTDSPEffects", SettingsHive, key.c_str());
    ownLocation_.value_or(output.fileNaming).serializeToRegKey(key, transaction);
    if (hasOwnLocation)
        transaction.DeleteValue(LocationTakenOver, SettingsHive, key.c_str());
    else
        transaction.SetDWORD(1, LocationTakenOver, SettingsHive, key.c_str());
}

void ZKTProfile::rememberStored()
{
    XRegistryTransaction values;
    saveToRegistry(values);
    storedKey_ = regPath();
    stored_ = values.ApplyTo(XJSON::Object());
}

// Until the first save, the key has at most those of batch profiles.
bool ZKTProfile::isStored() const
{
    XStrList names;
    XRegistry::EnumerateValues(SettingsHive, regPath().c_str(), names);
    return !names.IsEmpty();
}

// Only changes are written, since another window may have changed other values, or deleted the profile. The
// first save writes everything: the default of some values depends on others.
bool ZKTProfile::saveProfile()
{
    // The names are public, so the key may have changed since the snapshot. If only defaults were
    // read, the key is checked again, since another window may have saved the profile meanwhile.
    const bool isNew = !stored_ || storedKey_ != regPath() || (!wasStored_ && !isStored());
    const std::shared_ptr<const XJSON::AnyType> earlier =
        isNew ? std::make_shared<const XJSON::AnyType>(XJSON::Object()) : stored_;
    rememberStored();
    XRegistryTransaction transaction;
    transaction.AddEdits(*earlier, *stored_);
    if (transaction.Commit())
        return wasStored_ = true;
    // The next save then finds the same changes again. For a new profile this is the empty object,
    // so everything is written again.
    stored_ = earlier;
    return false;
}

void ZKTProfile::deleteFromRegistry(XRegistryTransaction &transaction) const
{
    transaction.DeleteKey(SettingsHive, RootPath().c_str(), profileName);
}

void ZKTProfile::deleteBatchData(const XStr &profileName, const XStr &batchProfileName,
                                 XRegistryTransaction &transaction)
{
    // The batch name must be converted as in regPath, or the key would not be found.
    transaction.DeleteKey(SettingsHive, (RootPath() + L"\\" + profileName).c_str(),
                          storableName(batchProfileName));
}

XStr ZKTProfile::userProfileName() const
{
    if (!isUserProfile())
        return {};
    XStr name = profileName;
    name.TrimRightChar(L'"');
    // In Car "AIFF the quote is at index 4, so Left(3) also drops the space before it and gives
    // Car.
    name = name.Left(name.ReverseFindChar(L'"') - 1);
    name.TrimRight();
    return name;
}

std::vector<ZKTMultiEncEntry> ZKTProfile::multiEncoders() const
{
    // The multi-encoder keeps the list of its outputs in its argument string. Any other encoder
    // has just one output.
    if (output.encoder == QXEncoderDesc::strMultiEncoder)
        return ZKTMultiEncConfig::fromString(output.encoderArgsV2.strArgs).entries;
    return {output};
}
