#pragma once

#include "conversion/multi_encoder.h"

// A named set of ripping settings: one key of the settings store. The object holds only the name, so all
// objects of one name agree, and the rip thread reads what a window wrote. Setters return whether the value
// was stored.
class CDRipperProfile
{
public:
    static constexpr std::wstring_view defaultName = L"(default)";
    static constexpr std::wstring_view defaultNaming =
        L"[MAXLENGTH]80,[IFVALUE]album artist,[album artist],[IFCOMP]Various "
        L"Artists[][IF!COMP][artist][][][]/"
        L"[MAXLENGTH]80,[album][][IFMULTI], Disc [disc][]/[MAXLENGTH]80,[track] [artist] - [title][]";
    static ZKTFileNaming defaultNamingObj();

    explicit CDRipperProfile(XStr name) : name_(std::move(name)) {}

    // The names of all profiles, each completed with the defaults; creates "(default)" when there is none.
    static XStrList profiles();
    // The stored current profile, or the first one when that is gone.
    static CDRipperProfile currentProfile();
    static bool setCurrentProfileTo(const XStr &name);
    // Nothing for a name that is blank, holds a backslash or is taken (in any letter case).
    static std::optional<CDRipperProfile> create(const XStr &name, const std::optional<XStr> &copyFrom);
    bool deleteProfile() const;

    const XStr &profileName() const { return name_; }
    XStr registryKey() const;
    uint32_t queryUInt(std::wstring_view name) const;
    XStr queryString(std::wstring_view name) const;

    XStr encoderName() const { return queryString(L"LastCodec"); }
    bool setEncoderName(const XStr &name) const { return setString(L"LastCodec", name); }
    const QXEncoderDesc *encoder() const { return QXEncoderDesc::findEncoder(encoderName()); }
    QXEncoderArgs encoderArgsV2() const;   // kept for each encoder apart
    bool setEncoderArgsV2(const QXEncoderArgs &args) const;
    XStr dspArgs() const { return queryString(L"DSPEffects"); }
    bool setDspArgs(const XStr &chain) const { return setString(L"DSPEffects", chain); }
    XStr fileNaming() const { return queryString(L"FileNaming"); }
    bool setFileNaming(const XStr &pattern) const { return setString(L"FileNaming", pattern); }
    std::optional<ZKTLocationDescriptor> targetLocation() const;
    bool setTargetLocation(ZKTLocationDescriptor location) const;
    XStr targetPathURLPreview() const;   // where the folder is now; mounts nothing

    bool tagOptYearNoDate() const;

    ZKTFileNaming makeFileNaming() const;
    static void applyNamingSettings(ZKTFileNaming &naming);
    // Every output that a rip makes of a track; empty for a multi encoder without entries.
    std::vector<ZKTMultiEncEntry> outputs() const;

private:
    bool setString(std::wstring_view name, const XStr &value) const;
    bool fillDefaults() const;
    void startupSanity() const;

    XStr name_;
};

// "2004 03 23" gives "2004"; an empty year stays empty.
XStr yearWithoutDate(const XStr &year);
