/*
 * Reads all profiles and the active name into memory at construction, hands out pointers to them,
 * and writes them back on request. Changes to several settings are collected in one transaction
 * and committed together, while single values are stored directly. The name of the batch profile
 * is part of the setting names and is passed to each profile, so that the data of different batch
 * profiles stays apart. Edits made through the returned pointers reach the settings only when
 * saveAll() runs.
 */
#include "conversion/config.h"

#include "core/app_log.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"

#include <algorithm>

// The batch profile is a suffix: "Rock" gives zKTLastCodecRock, and an empty name gives the plain
// setting of the converter itself.
static XStr ActiveProfileSetting(const XStr &batchProfile)
{
    return L"zKTLastCodec" + batchProfile;
}

static XStr BatchPlaylistsSetting(const XStr &batchProfile)
{
    return L"zKTBatchPlaylists" + batchProfile;
}

ZKTConfig::ZKTConfig(XStr batchConverterProfile) : batchProfile_(std::move(batchConverterProfile))
{
    const XStr root = BuildSettingsKeyPath();
    allowUserProfiles_ = XRegistry::GetDWORD(L"zKTAllowProfiles", SettingsHive, root.c_str()) != 0;
    const auto fetch = [this](Profiles &profiles, const XStr &name) {
        profiles.push_back(std::make_unique<ZKTProfile>(ZKTProfile::fetchFromRegistry(name, batchProfile_)));
    };
    // The stored list is filtered by the quotation mark that ends the name of a user profile. The
    // profiles of the encoders are read below from the list of encoders instead, whether they are
    // stored or not.
    if (allowUserProfiles_)
        for (const XStr &name : ZKTProfile::listStored())
            if (name.EndsWith(L"\""))
                fetch(userProfiles_, name);
    XStrList encoders = ListEncoderNames();
    encoders.Sort(true);
    for (const XStr &name : encoders)
        fetch(encoderProfiles_, name);
    // Needs both lists to be complete, and runs before a caller can get a pointer to a profile
    // with the former layout.
    moveSettingsIntoMultiEncoders();

    activeProfile_ = XRegistry::GetString(ActiveProfileSetting(batchProfile_), SettingsHive, root.c_str());
    // The stored name may be missing, or belong to a profile that wasn't loaded. The replacement
    // stays in memory until the active name or everything is saved.
    if (!activeProfile())
        activeProfile_ = ZKTProfile::defaultProfileName;
}

// The comparison is exact, and encoder profiles are found first. The lists hold pointers, so a
// result stays valid when newUserProfile() lets a list grow, until its profile is deleted or this
// object ends.
ZKTProfile *ZKTConfig::profileNamed(std::wstring_view name) const
{
    for (const Profiles *profiles : {&encoderProfiles_, &userProfiles_})
        for (const auto &profile : *profiles)
            if (profile->profileName == name)
                return profile.get();
    return nullptr;
}

// The name isn't checked against the lists. With an unknown one, activeProfile() returns null.
bool ZKTConfig::setActiveProfileName(const XStr &name)
{
    activeProfile_ = name;
    return XRegistry::SetString(name, ActiveProfileSetting(batchProfile_), SettingsHive,
                                BuildSettingsKeyPath().c_str());
}

ZKTProfile *ZKTConfig::newUserProfile(const XStr &userName, const XStr &encoder)
{
    const XStr name = ZKTProfile::userProfileNameFor(userName, encoder);
    // With an exact comparison, "Car" and "car" would be two profiles here but overwrite each
    // other when they are stored.
    const bool taken = std::ranges::any_of(   // the settings ignore case
        userProfiles_, [&](const auto &profile) { return profile->profileName.Equals(name, true); });
    if (!allowUserProfiles_ || taken)
        return nullptr;
    // The list owns the profile from here on, so the next saveAll() stores it even if the caller
    // does nothing more.
    userProfiles_.push_back(std::make_unique<ZKTProfile>(ZKTProfile::withDefaults(name, batchProfile_)));
    ZKTProfile &profile = *userProfiles_.back();
    if (const ZKTProfile *const active = activeProfile(); active && active->output.encoder == encoder) {
        profile.output = active->output;
        profile.hasOwnLocation = true;
    }
    return &profile;
}

// The profile leaves the list only after the commit, so a failure keeps memory and settings alike.
// After success the reference is dangling if it was a user profile; an encoder profile isn't in
// the searched list and stays loaded. If the deleted profile was active, activeProfile() returns
// null until another name is set.
bool ZKTConfig::deleteProfile(ZKTProfile &profile)
{
    XRegistryTransaction transaction;
    profile.deleteFromRegistry(transaction);
    if (!transaction.Commit())
        return false;
    std::erase_if(userProfiles_, [&](const auto &own) { return own.get() == &profile; });
    return true;
}

bool ZKTConfig::saveAll() const
{
    XRegistryTransaction transaction;
    for (const Profiles *profiles : {&encoderProfiles_, &userProfiles_})
        for (const auto &profile : *profiles)
            profile->saveToRegistry(transaction);
    transaction.SetString(activeProfile_, ActiveProfileSetting(batchProfile_), SettingsHive,
                          BuildSettingsKeyPath().c_str());
    return transaction.Commit();
}

// Read from the settings at each call and not kept in memory; saveAll() doesn't write them either.
DSPChain ZKTConfig::confirmedEffects() const
{
    return ParseDSPChain(XRegistry::GetString(BatchPlaylistsSetting(batchProfile_), SettingsHive,
                                              BuildSettingsKeyPath().c_str()));
}

bool ZKTConfig::setConfirmedEffects(const DSPChain &effects) const
{
    return XRegistry::SetString(WriteDSPChain(effects), BatchPlaylistsSetting(batchProfile_), SettingsHive,
                                BuildSettingsKeyPath().c_str());
}

bool ZKTConfig::cloneBatchConverterData(const XStr &from, const XStr &to)
{
    ZKTConfig config(from);
    // Both names have to change: this one selects the settings for the active profile and the
    // confirmed effects, the one in each profile selects where that profile is saved. The loaded
    // values themselves remain those of the source.
    config.batchProfile_ = to;
    for (Profiles *profiles : {&config.encoderProfiles_, &config.userProfiles_})
        for (const auto &profile : *profiles)
            profile->batchProfileName = to;
    // The clone starts without confirmed effects. They are cleared before the transaction of
    // saveAll(), so they stay cleared if that fails.
    return config.setConfirmedEffects({}) && config.saveAll();
}

bool ZKTConfig::deleteBatchConverterData(const XStr &batchProfile)
{
    const XStrList profiles = ZKTProfile::listStored();   // not possible during a transaction
    XRegistryTransaction transaction;
    for (const XStr &setting : {ActiveProfileSetting(batchProfile), BatchPlaylistsSetting(batchProfile)})
        transaction.DeleteValue(setting, SettingsHive, BuildSettingsKeyPath().c_str());
    for (const XStr &name : profiles)
        ZKTProfile::deleteBatchData(name, batchProfile, transaction);
    return transaction.Commit();
}

// Converts settings of earlier versions, in which all outputs of a multi encoder shared the effects and the
// naming of the profile.
void ZKTConfig::moveSettingsIntoMultiEncoders()
{
    XRegistryTransaction transaction;
    for (const Profiles *profiles : {&encoderProfiles_, &userProfiles_}) {
        for (const auto &profile : *profiles) {
            ZKTMultiEncEntry &output = profile->output;
            if (output.encoder != QXEncoderDesc::strMultiEncoder)
                continue;
            ZKTMultiEncConfig config = ZKTMultiEncConfig::fromString(output.encoderArgsV2.strArgs);
            // Shared effects have to move even if no entry uses the naming of the profile.
            bool changed = !output.dspEffects.empty();
            for (ZKTMultiEncEntry &entry : config.entries) {
                // The shared effects go in front of those of the entry: shared A and own B become
                // A, B.
                entry.dspEffects.insert(entry.dspEffects.begin(), output.dspEffects.begin(),
                                        output.dspEffects.end());
                // This type refers to the naming of the profile, which is copied into the entry.
                // Entries with another type keep their own.
                if (entry.fileNaming.fileNamingType == ZKTFileNaming::Parent) {
                    entry.fileNaming = output.fileNaming;
                    changed = true;
                }
            }
            if (!changed)
                continue;
            // Without this, the next start would insert the same effects into each entry again.
            output.dspEffects.clear();
            output.encoderArgsV2.strArgs = config.toString();
            output.updateNamingVariables();
            profile->saveToRegistry(transaction);
        }
    }
    // A failure affects only the stored settings, since the profiles in memory are converted
    // already.
    if (!transaction.Commit())   // the next start converts them again
        AppLogWriteF(L"The settings of earlier versions could not be converted: %s\n", GetLastErrorText());
}
