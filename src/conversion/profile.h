#pragma once

#include "conversion/multi_encoder.h"

// The settings that the user last chose for an encoder, kept under a name: that of the encoder, or one that
// the user gave, followed by the encoder's in double quotes. Each batch profile has its own copy of every
// profile.
class ZKTProfile
{
public:
    static constexpr const wchar_t *defaultProfileName = L"AIFF";

    XStr profileName;
    XStr batchProfileName;   // empty: none
    ZKTMultiEncEntry output;

    static XStr userProfileNameFor(const XStr &userName, const XStr &encoder);
    // Names stand in a path of the settings, parted by backslashes.
    static XStr storableName(XStr name);

    static ZKTProfile fetchFromRegistry(const XStr &profileName, const XStr &batchProfileName);
    void saveToRegistry(XRegistryTransaction &transaction) const;
    bool saveProfile() const;
    // With the copies of all batch profiles.
    void deleteFromRegistry(XRegistryTransaction &transaction) const;
    static XStrList listStored();

    bool isUserProfile() const { return profileName.EndsWith(L"\""); }
    XStr userProfileName() const;   // as the user gave it; empty for an encoder's profile
    // All outputs that the profile makes of a source.
    std::vector<ZKTMultiEncEntry> multiEncoders() const;

private:
    XStr regPath() const;
    void fetchFrontendData();
};
