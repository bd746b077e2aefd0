/*
 * Keeps the ripping settings of each profile in the settings store and turns them into the list of
 * outputs for a rip. Getters read the store on each call, so a change made through one object
 * shows up in the next read of another. Listing the profiles also completes them, and
 * currentProfile() relies on that to have at least one name to return. Encoder, arguments, naming,
 * folder and effects come together in outputs(), either as one entry or as the entries of the
 * multi encoder. Two further values record which folder belongs to which format:
 * setTargetLocation() and noteFolderOfFormat() write them, and earlierFolderOfFormat() reads them.
 */
#include "apps/ripper/state/profile.h"

#include "cdrip/disc/track.h"
#include "cdrip/rip_status.h"
#include "core/app_log.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "ui/pages/tables/index.h"

#include <algorithm>

constexpr std::wstring_view FolderOfFormat = L"RippedTo_";              // followed by the encoder
constexpr std::wstring_view FormatWithNewFolder = L"FolderChosenFor";   // until the next rip

static XStr profilesKey()
{
    return BuildSettingsKeyPath(L"\\CDRipper\\Profiles");
}

ZKTFileNaming CDRipperProfile::defaultNamingObj()
{
    ZKTFileNaming naming;
    naming.fileNamingType = ZKTFileNaming::Dynamic;
    naming.dynamicFormat = defaultNaming;
    applyNamingSettings(naming);
    return naming;
}

XStrList CDRipperProfile::storedNames()
{
    XStrList names;
    XRegistry::EnumerateSubkeys(SettingsHive, profilesKey().c_str(), names);
    return names;
}

XStrList CDRipperProfile::profiles()
{
    XStrList names = storedNames();
    // An added name gets its key when fillDefaults() stores the first value under it.
    if (names.IsEmpty())
        names.Add(defaultName);
    for (const XStr &name : names) {
        const CDRipperProfile profile(name);
        (void)profile.fillDefaults();   // they hold without being stored
        profile.startupSanity();
    }
    return names;
}

CDRipperProfile CDRipperProfile::currentProfile()
{
    const XStr stored = XRegistry::GetString(L"CDRipperProfile");
    const XStrList names = profiles();
    size_t index = 0;
    const bool exists = names.Find(stored.IsEmpty() ? XStr(defaultName) : stored, true, &index);
    // Index 0 is valid even if nothing was stored, because profiles() never returns an empty list.
    return CDRipperProfile(names[exists ? index : 0]);
}

bool CDRipperProfile::setCurrentProfileTo(const XStr &name)
{
    return XRegistry::SetString(name, L"CDRipperProfile");
}

std::optional<CDRipperProfile> CDRipperProfile::create(const XStr &name, const std::optional<XStr> &copyFrom)
{
    // An empty name would refer to the key that contains all profiles, and the copy would replace them.
    XStr trimmed = name;
    trimmed.Trim();
    if (trimmed.IsEmpty() || name.Contains(L"\\") || storedNames().Find(name, true))
        return {};
    const CDRipperProfile profile(name);
    if (copyFrom) {
        XRegistryTransaction transaction;
        transaction.CopyKey(SettingsHive, CDRipperProfile(*copyFrom).registryKey(), profile.registryKey());
        if (!transaction.Commit())
            return {};
    }
    // After a copy this adds just the values that the source lacked. Without a copy, its writes
    // are what creates the key.
    return profile.fillDefaults() ? std::optional(profile) : std::nullopt;
}

bool CDRipperProfile::deleteProfile() const
{
    return XRegistry::DeleteKey(SettingsHive, profilesKey().c_str(), name_);
}

bool CDRipperProfile::exists() const
{
    const XStrList names = storedNames();
    // An empty store counts as holding the default profile, since the next call of profiles()
    // would create it.
    return names.IsEmpty() ? name_ == defaultName : names.Find(name_, true);
}

XStr CDRipperProfile::registryKey() const
{
    return GetRipperProfileKey(name_);
}

uint32_t CDRipperProfile::queryUInt(std::wstring_view name) const
{
    return static_cast<uint32_t>(XRegistry::GetDWORD(name, SettingsHive, registryKey().c_str()));
}

XStr CDRipperProfile::queryString(std::wstring_view name, std::wstring_view defaultText) const
{
    const XStr text = XRegistry::GetString(name, SettingsHive, registryKey().c_str());
    // An empty text cannot be told from a missing one. After setFileNaming({}), for example,
    // fileNaming() returns the default pattern.
    return text.IsEmpty() ? XStr(defaultText) : text;
}

bool CDRipperProfile::setString(std::wstring_view name, const XStr &value) const
{
    return XRegistry::SetString(value, name, SettingsHive, registryKey().c_str());
}

bool CDRipperProfile::setEncoderName(const XStr &name) const
{
    constexpr std::wstring_view otherEffects = L"DSPEffectsOfSingleEncoder";
    // The old encoder and its effects must be read before LastCodec is overwritten below.
    const bool wasMulti = encoderName() == QXEncoderDesc::strMultiEncoder;
    const bool isMulti = name == QXEncoderDesc::strMultiEncoder;
    const XStr effects = dspArgs(), stored = queryString(otherEffects);
    XRegistryTransactionWeak transaction;
    setString(L"LastCodec", name);
    if (isMulti && !wasMulti) {
        setString(otherEffects, effects);
        // Effects left here would be put in front of those of each entry by outputs().
        setDspArgs({});
    } else if (!isMulti && wasMulti && effects.IsEmpty()) {
        // Effects that the profile has gained in the meantime win over the ones set aside.
        // Example: FLAC with chain A, then the multi encoder, then FLAC again brings A back,
        // unless the profile has a chain by then.
        setDspArgs(stored);
    }
    return transaction.Commit();
}

QXEncoderArgs CDRipperProfile::encoderArgsV2() const
{
    const XStr name = encoderName();
    return {queryString(L"CodecCLI_" + name), queryString(L"CodecExt_" + name), {}};
}

bool CDRipperProfile::setEncoderArgsV2(const QXEncoderArgs &args) const
{
    // The stored encoder decides where the arguments go, CodecCLI_FLAC for FLAC, so a caller that
    // changes both must set the encoder first.
    const XStr name = encoderName();
    XRegistryTransactionWeak transaction;
    setString(L"CodecCLI_" + name, args.strArgs);
    if (args.customFormatExt.IsEmpty())
        XRegistry::DeleteValue(L"CodecExt_" + name, SettingsHive, registryKey().c_str());
    else
        setString(L"CodecExt_" + name, args.customFormatExt);
    return transaction.Commit();
}

ZKTLocationDescriptor CDRipperProfile::targetLocation() const
{
    const XStr path = queryString(L"OutToPath");
    XMem bookmark;
    // A bookmark takes precedence over the path, which is then merely passed along. With neither
    // of them, the default folder is used.
    if (XRegistry::GetBinary(L"OutToPathData", bookmark, SettingsHive, registryKey().c_str()) &&
        !bookmark.empty())
        return ZKTLocationDescriptor::withBookmark(bookmark, queryString(L"OutToPathFriendly"), path);
    return path.IsEmpty() ? ZKTLocationDescriptor::withDefaultFolder() : ZKTLocationDescriptor::withURL(path);
}

bool CDRipperProfile::setTargetLocation(ZKTLocationDescriptor location) const
{
    const XStr key = registryKey();
    XRegistryTransaction transaction;
    // A location that cannot be resolved must not leave the path of the previous folder behind.
    // Its bookmark, if it has one, is still stored below.
    if (location.resolve())
        setString(L"OutToPath", location.url());
    else
        transaction.DeleteValue(L"OutToPath", SettingsHive, key.c_str());
    setString(L"OutToPathFriendly", location.friendlyName());
    if (const XMem bookmark = location.bookmark(); bookmark.empty())
        transaction.DeleteValue(L"OutToPathData", SettingsHive, key.c_str());
    else
        transaction.SetBinary(L"OutToPathData", bookmark.data(), bookmark.size(), SettingsHive, key.c_str());
    // Marks the folder as meant for the present encoder, so that earlierFolderOfFormat() does not
    // offer this encoder its old folder until the next rip.
    setString(FormatWithNewFolder, encoderName());
    return transaction.Commit();
}

XStr CDRipperProfile::earlierFolderOfFormat() const
{
    const QXEncoderDesc *const format = encoder();
    const XStr folder = queryString(FolderOfFormat + encoderName());
    // Example: FLAC was ripped into A, then B was chosen while another encoder was set. Back at
    // FLAC, A differs from B and the mark names the other encoder, so A is returned. If B had been
    // chosen under FLAC, the mark would name FLAC and the result would be empty.
    const bool isMeant =
        folder == targetPathURLPreview() || queryString(FormatWithNewFolder) == encoderName();
    return isMeant || !format || format->disableConvertToFolder ? XStr() : folder;
}

// Without this note, nobody is asked about the folder.
void CDRipperProfile::noteFolderOfFormat() const
{
    const XStr name = FolderOfFormat + encoderName(), folder = targetPathURLPreview();
    // Nothing needs storing if the same folder is noted already and no choice is pending.
    if (queryString(name) == folder && queryString(FormatWithNewFolder).IsEmpty())
        return;
    XRegistryTransactionWeak transaction;
    setString(name, folder);
    // An empty mark reads as missing, which ends the exception that setTargetLocation() made for
    // one encoder.
    setString(FormatWithNewFolder, {});
    (void)transaction.Commit();
}

XStr CDRipperProfile::targetPathURLPreview() const
{
    ZKTLocationDescriptor location = targetLocation();
    location.resolve();
    return location.url();
}

bool CDRipperProfile::tagOptYearNoDate() const
{
    return XStrList(queryString(L"WriteTagElements"), L"\r")
        .Find(L"Force no date on year (ie 2004 not 2004 03 23)");
}

ZKTFileNaming CDRipperProfile::makeFileNaming() const
{
    // The defaults supply the naming type and the character settings; the lines below replace the
    // pattern and add what belongs to this profile.
    ZKTFileNaming naming = defaultNamingObj();
    naming.destination = targetLocation();
    naming.dynamicFormat = fileNaming();
    naming.dspEffectsString = dspArgs();
    naming.encoderName = encoderName();
    naming.encoderExtra = encoderArgsV2().strArgs;
    return naming;
}

void CDRipperProfile::applyNamingSettings(ZKTFileNaming &naming)
{
    const XStr pairs = XRegistry::GetString(L"CDRipperFileNameChrReplace");
    naming.characterReplacement = pairs.IsEmpty() ? XStr(ZKTFileNaming::defaultReplacement) : pairs;
    naming.ansiOnly = XRegistry::GetDWORD(L"CDRipperFileNameANSIFilenameOnly") != 0;
}

// An entry of the multi encoder can be set to write into the folder of its source. A disc has no such folder,
// so the naming of the profile is used instead.
static bool needsProfileNaming(const ZKTMultiEncEntry &entry)
{
    return entry.fileNaming.fileNamingType == ZKTFileNaming::Parent || entry.fileNaming.isSameFolder();
}

std::vector<ZKTMultiEncEntry> CDRipperProfile::outputs() const
{
    const DSPChain effects = ParseDSPChain(dspArgs());
    if (encoderName() != QXEncoderDesc::strMultiEncoder) {
        ZKTMultiEncEntry entry = {encoderName(), encoderArgsV2(), makeFileNaming(), effects};
        XStr &options = entry.encoderArgsV2.strArgs;
        // An image encoder takes its folder from its own options. A path given there is kept, and
        // otherwise the folder of the profile is added. This changes the returned entry, not the
        // stored arguments.
        if (XListElementValue chosen(options);
            IsCueImageEncoder(entry.encoder) && !chosen.Contains(L"path")) {
            chosen.Add(L"path", targetLocation().url());   // as the page shows
            options = chosen.ToCommandLine();
        }
        options = completeEncoderOptions(entry.encoder, options);
        entry.updateNamingVariables();
        return {entry};
    }

    auto entries = ZKTMultiEncConfig::fromString(encoderArgsV2().strArgs).entries;
    for (ZKTMultiEncEntry &entry : entries) {
        if (needsProfileNaming(entry))
            entry.fileNaming = makeFileNaming();
        // The character settings are shared by all profiles, so they replace whatever the entry
        // has stored.
        applyNamingSettings(entry.fileNaming);
        // The effects of the profile run before those of the entry: A in the profile and B in the
        // entry give A, B.
        entry.dspEffects.insert(entry.dspEffects.begin(), effects.begin(), effects.end());
        entry.updateNamingVariables();
    }
    return entries;
}

bool CDRipperProfile::writesImage() const
{
    return std::ranges::any_of(outputs(), IsCueImageEncoder, &ZKTMultiEncEntry::encoder);
}

bool CDRipperProfile::fillDefaults() const
{
    // Each part stores a value just if it is missing, and the first failed write ends the chain.
    // The friendly name stands for the whole location, because setTargetLocation() writes it in
    // each case but may remove the path.
    return (!queryString(L"LastCodec").IsEmpty() || setEncoderName(encoderName())) &&
           (!queryString(L"OutToPathFriendly").IsEmpty() ||
            setTargetLocation(ZKTLocationDescriptor::withDefaultFolder())) &&
           (!queryString(L"FileNaming").IsEmpty() || setFileNaming(fileNaming()));
}

// Moves the effects of the profile into the entries of the multi encoder, because the user can only see and
// edit them there.
void CDRipperProfile::startupSanity() const
{
    if (encoderName() != QXEncoderDesc::strMultiEncoder)
        return;
    ZKTMultiEncConfig config = ZKTMultiEncConfig::fromString(encoderArgsV2().strArgs);
    // Without effects to move or a naming to replace, return before writing, since this runs each
    // time the profiles are listed.
    if (ParseDSPChain(dspArgs()).empty() && std::ranges::none_of(config.entries, needsProfileNaming))
        return;
    // This must come before the effects are cleared, because outputs() merges them in. With A in
    // the profile, entries B and C become A, B and A, C.
    config.entries = outputs();
    // Both changes belong in one transaction. If just the entries were stored, outputs() would
    // apply the effects twice; if just the clearing were stored, they would be lost.
    XRegistryTransaction transaction;
    setDspArgs({});
    setEncoderArgsV2({config.toString(), {}, {}});
    // Ripping still works after a failure, because outputs() merges the effects on each call.
    if (!transaction.Commit())
        AppLogWriteF(L"The effects of the profile could not be moved: %s\n", GetLastErrorText());
}

bool savesFiles(const std::vector<ZKTMultiEncEntry> &outputs)
{
    // Image encoders are tested by themselves, so they count as saving files whatever
    // writesIntoFolder() returns for them.
    return std::ranges::any_of(outputs, [](const ZKTMultiEncEntry &output) {
        return output.writesIntoFolder() || IsCueImageEncoder(output.encoder);
    });
}
