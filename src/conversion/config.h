#pragma once

#include "conversion/profile.h"

#include <memory>

// All profiles of the converter, or of one of its batch profiles, and the one that is in use.
class ZKTConfig
{
public:
    explicit ZKTConfig(XStr batchConverterProfile = {});

    using Profiles = std::vector<std::unique_ptr<ZKTProfile>>;
    const Profiles &encoderProfiles() const { return encoderProfiles_; }   // sorted by their names
    const Profiles &userProfiles() const { return userProfiles_; }
    ZKTProfile *profileNamed(std::wstring_view name) const;   // null for none
    bool allowUserProfiles() const { return allowUserProfiles_; }

    const XStr &activeProfileName() const { return activeProfile_; }
    ZKTProfile *activeProfile() const { return profileNamed(activeProfile_); }
    bool setActiveProfileName(const XStr &name);   // at once, also in the settings

    // A new profile, not yet in the settings. Null when the user has one of that name, or may have none.
    ZKTProfile *newUserProfile(const XStr &userName, const XStr &encoder);
    bool deleteProfile(ZKTProfile &profile);   // at once
    bool saveAll() const;
    static bool cloneBatchConverterData(const XStr &from, const XStr &to);

private:
    XStr lastCodecName() const { return L"zKTLastCodec" + batchProfile_; }
    void moveSettingsIntoMultiEncoders();

    XStr batchProfile_;
    bool allowUserProfiles_;
    Profiles encoderProfiles_;
    Profiles userProfiles_;
    XStr activeProfile_;
};
