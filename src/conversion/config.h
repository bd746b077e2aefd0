#pragma once

#include "conversion/profile.h"

#include <memory>

// All profiles of the converter, or of one of its batch profiles, and the name of the active one.
class ZKTConfig
{
public:
    explicit ZKTConfig(XStr batchConverterProfile = {});

    using Profiles = std::vector<std::unique_ptr<ZKTProfile>>;
    const Profiles &encoderProfiles() const { return encoderProfiles_; }   // sorted by their names
    const Profiles &userProfiles() const { return userProfiles_; }
    ZKTProfile *profileNamed(std::wstring_view name) const;   // null if there is none
    bool allowUserProfiles() const { return allowUserProfiles_; }

    const XStr &activeProfileName() const { return activeProfile_; }
    ZKTProfile *activeProfile() const { return profileNamed(activeProfile_); }
    bool setActiveProfileName(const XStr &name);   // also stores it in the settings

    // Creates a profile without storing it. It starts with the settings of the active one if that has the
    // same encoder. Returns null if the name is taken or user profiles are not allowed.
    ZKTProfile *newUserProfile(const XStr &userName, const XStr &encoder);
    bool deleteProfile(ZKTProfile &profile);   // also in the settings
    bool saveAll() const;
    // The effects of findOneTimeEffects that the batch profile applies without a question.
    DSPChain confirmedEffects() const;
    bool setConfirmedEffects(const DSPChain &effects) const;
    static bool cloneBatchConverterData(const XStr &from, const XStr &to);
    static bool deleteBatchConverterData(const XStr &batchProfile);

private:
    void moveSettingsIntoMultiEncoders();

    XStr batchProfile_;
    bool allowUserProfiles_;
    Profiles encoderProfiles_;
    Profiles userProfiles_;
    XStr activeProfile_;
};
