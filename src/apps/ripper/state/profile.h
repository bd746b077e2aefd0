#pragma once

#include "conversion/output_settings.h"
#include "naming/file_naming.h"

// A named set of ripping settings, stored under its own key. The object holds only the name, so all objects
// with the same name have the same values, and the ripping thread reads the values that a window has written.
// Setters return whether the value was stored.
class CDRipperProfile
{
public:
    static constexpr std::wstring_view defaultName = L"(default)";
    static constexpr std::wstring_view defaultNaming = ZKTFileNaming::defaultRipperFormat;
    static ZKTFileNaming defaultNamingObj();

    explicit CDRipperProfile(XStr name) : name_(std::move(name)) {}

    // Returns the names of all profiles, and prepares these for use: creates "(default)" if there is none,
    // stores defaults for missing values, and moves effects into the entries of the multi encoder.
    static XStrList profiles();
    static XStrList storedNames();   // does not change the profiles
    // Returns the stored current profile, or the first one if that has been deleted.
    static CDRipperProfile currentProfile();
    static bool setCurrentProfileTo(const XStr &name);
    // Returns nothing if the name is blank, contains a backslash or is already used (ignoring case).
    static std::optional<CDRipperProfile> create(const XStr &name, const std::optional<XStr> &copyFrom);
    bool deleteProfile() const;
    bool exists() const;   // false if another window has deleted it

    const XStr &profileName() const { return name_; }
    XStr registryKey() const;
    uint32_t queryUInt(std::wstring_view name) const;
    // Returns the default for a text that is missing or empty.
    XStr queryString(std::wstring_view name, std::wstring_view defaultText = {}) const;

    XStr encoderName() const { return queryString(L"LastCodec", L"FLAC"); }
    // While the multi encoder is chosen, whose outputs have effects of their own, those of the other encoders
    // are stored elsewhere.
    bool setEncoderName(const XStr &name) const;
    const QXEncoderDesc *encoder() const { return QXEncoderDesc::findEncoder(encoderName()); }
    QXEncoderArgs encoderArgsV2() const;   // each encoder has its own
    bool setEncoderArgsV2(const QXEncoderArgs &args) const;
    XStr dspArgs() const { return queryString(L"DSPEffects"); }
    bool setDspArgs(const XStr &chain) const { return setString(L"DSPEffects", chain); }
    XStr fileNaming() const { return queryString(L"FileNaming", defaultNaming); }
    bool setFileNaming(const XStr &pattern) const { return setString(L"FileNaming", pattern); }
    ZKTLocationDescriptor targetLocation() const;
    bool setTargetLocation(ZKTLocationDescriptor location) const;
    // All formats have one folder. Returns the one to which this format was ripped before, if the present one
    // was chosen for another format; otherwise an empty text.
    XStr earlierFolderOfFormat() const;
    void noteFolderOfFormat() const;     // call this when a rip starts
    XStr targetPathURLPreview() const;   // the current path of the folder; does not mount its volume

    bool tagOptYearNoDate() const;

    ZKTFileNaming makeFileNaming() const;
    static void applyNamingSettings(ZKTFileNaming &naming);
    // Returns the outputs that are written for each track; empty if the multi encoder has no entries.
    std::vector<ZKTMultiEncEntry> outputs() const;
    bool writesImage() const;   // of the disc, perhaps beside files of its tracks

private:
    bool setString(std::wstring_view name, const XStr &value) const;
    bool fillDefaults() const;
    void startupSanity() const;

    XStr name_;
};

// Returns false if all outputs only read the audio, as "Test Conversion" does.
bool savesFiles(const std::vector<ZKTMultiEncEntry> &outputs);
