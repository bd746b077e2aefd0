#pragma once

#include "conversion/output_settings.h"

// The stored settings for an encoder. A profile has the name of its encoder, or one that the user chose,
// followed by the encoder's name in double quotes. Each batch profile has its own copy of every profile.
class ZKTProfile
{
public:
    static constexpr const wchar_t *defaultProfileName = L"AIFF";

    XStr profileName;
    XStr batchProfileName;   // empty: none
    ZKTMultiEncEntry output;
    bool hasOwnLocation = false;   // whether its output location was chosen by the user, or used

    static XStr userProfileNameFor(const XStr &userName, const XStr &encoder);
    // Replaces backslashes, which separate the keys of the settings, and double quotes.
    static XStr storableName(XStr name);

    static ZKTProfile fetchFromRegistry(const XStr &profileName, const XStr &batchProfileName);
    // Returns a profile with the default values, all of which will be saved.
    static ZKTProfile withDefaults(const XStr &profileName, const XStr &batchProfileName);
    void saveToRegistry(XRegistryTransaction &transaction) const;
    void fetchOwnLocation();   // if the stored profile has one
    // Changes the location for one conversion. The stored profile keeps its own until keepLocation is called.
    void borrowLocation(const ZKTFileNaming &other);
    void keepLocation();   // since the user has chosen it for this profile, or used it
    // Saves only what was changed since the profile was read or saved, because another window may have
    // changed the rest.
    bool saveProfile();
    // Also deletes the copies in all batch profiles.
    void deleteFromRegistry(XRegistryTransaction &transaction) const;
    static void deleteBatchData(const XStr &profileName, const XStr &batchProfileName,
                                XRegistryTransaction &transaction);
    static XStrList listStored();

    bool isUserProfile() const { return profileName.EndsWith(L"\""); }
    XStr userProfileName() const;   // as it is stored; empty for an encoder's profile
    // Returns all outputs that are created from one source.
    std::vector<ZKTMultiEncEntry> multiEncoders() const;

private:
    XStr regPath() const;
    void fetchFrontendData();
    bool isStored() const;
    void rememberStored();

    std::optional<ZKTFileNaming> ownLocation_;   // while another one is borrowed
    XStr storedKey_;
    std::shared_ptr<const XJSON::AnyType> stored_;   // the values at this key when they were read or saved
    bool wasStored_ = false;                         // false if only defaults were read
};
