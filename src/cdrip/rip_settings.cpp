/*
 * Collects the settings of a rip from the registry. RipSettings::Load reads the profile's key
 * itself, lets LoadDrive read the key of the drive, and calls LoadSecure if the profile uses that
 * method; otherwise the fields of the Secure method keep the initial values from the struct. The
 * values go through SettingsKey, which supplies the defaults. LoadAlbumArtName can also be used
 * alone, without loading the rest.
 */
#include "cdrip/rip_settings.h"

#include "cdrip/verification/drive_offsets.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"

#include <algorithm>

namespace
{

struct SettingsKey {
    XStr Path;

    // Returns the default for a value that is missing or 0.
    int32_t Number(const wchar_t *name, int32_t defaultValue = 0) const
    {
        // Negative values are replaced as well, so with the defaults used here the result is never
        // below 0.
        const int32_t value = XRegistry::GetDWORD(name, SettingsHive, Path.c_str());
        return value > 0 ? value : defaultValue;
    }
    XStr Text(const wchar_t *name, const wchar_t *defaultValue = L"") const
    {
        const XStr value = XRegistry::GetString(name, SettingsHive, Path.c_str());
        return value.IsEmpty() ? XStr(defaultValue) : value;
    }
    // Tells a stored 0 from a missing value, which Number cannot do.
    bool Has(const wchar_t *name) const { return XRegistry::ValueExists(name, SettingsHive, Path.c_str()); }
};

void LoadDrive(RipSettings &settings, const CDDADrive &drive)
{
    const SettingsKey key{drive.registryPath()};
    // Looked up by the drive's name, not read from the key above.
    settings.SampleOffset = GetDriveOffset(drive.name());
    settings.OverRead = key.Number(L"OverRead");
    settings.UseC2 = key.Number(L"UseC2");
    settings.UseC2Safe = key.Number(L"UseC2Safe");
    // A stored 0 is kept here, and only a missing value becomes 1024 KB. Passing the default to
    // Number would turn the 0 into 1024, too.
    settings.DriveCacheKB = key.Has(L"DriveCacheKB") ? key.Number(L"DriveCacheKB") : DefaultCacheKB;
    settings.DriveCacheFUADisable = key.Number(L"DriveCacheFUADisable");
    const int32_t spinUpStep = std::min(key.Number(L"SpinUpTime"), 7);
    // Each step doubles the time: 1 is 125 ms, 2 is 250 ms, and 7, the highest after the limit
    // above, is 125 << 6 = 8000 ms. Step 0 needs its own case, since the shift would be by -1.
    settings.SpinUpMs = spinUpStep == 0 ? 0 : 125 << (spinUpStep - 1);
    settings.RipSpeed = key.Number(L"RipSpeed");
    settings.RipSpeedSecurePass2 = key.Number(L"RipSpeedSecurePass2");
    settings.RipSpeedSecureBad = key.Number(L"RipSpeedSecureBad");
}

void LoadSecure(RipSettings &settings, const SettingsKey &key)
{
    settings.UltraEnabled = key.Number(L"UltraEnabled");
    settings.UltraVarySpeed = key.Number(L"UltraVarySpeed");
    settings.UltraMinPasses = key.Number(L"UltraMinPasses", 3);
    settings.UltraMaxPasses = key.Number(L"UltraMaxPasses", 6);
    settings.UltraFinishAfterCleanPasses = key.Number(L"UltraFinishAfterCleanPasses", 2);
    settings.MaxReReads = key.Number(L"MaxReReads", 34);
    settings.AbortAfterReRipFrames = key.Number(L"AbortAfterReRipFrames");
    settings.AbortAfterUnRecFrames = key.Number(L"AbortAfterUnRecFrames");
    settings.AbortAfterTime = key.Number(L"AbortAfterTime");
    settings.SecureInterpolate = key.Number(L"SecureInterpolate");
    // One stored number controls both flags, so they are never set together: 1 sets the first, 2
    // the second, and other values neither.
    settings.ErrorIfInsecure = key.Number(L"SecureMarkErrorIfInsecure") == 1;
    settings.ErrorIfNotVerified = key.Number(L"SecureMarkErrorIfInsecure") == 2;
    settings.SecureCancelIfInsecure = key.Number(L"SecureCancelIfInsecure");
    settings.LogWriteToFile = key.Number(L"LogWriteToFile");
    // Inverted: the bad frames are listed if the value is 0 or missing.
    settings.LogBadFrames = key.Number(L"LogContents") == 0;
    settings.NoLogAddToInfo = key.Number(L"NoLogAddToInfo");
    settings.LogFileName = key.Text(L"LogFileName", L"[rippedtopath]/Secure Ripping Log.txt");
}

}   // namespace

XStr LoadAlbumArtName(const XStr &profileKey)
{
    // Distinguishes a stored 0, which means no cover file, from a value that was never written.
    bool isMissing = false;
    int32_t usesFolderName =
        XRegistry::GetDWORD(L"AlbumArtFolderJPG", SettingsHive, profileKey.c_str(), &isMissing);
    if (isMissing)   // the first start sets it, unless nothing can be stored
        usesFolderName = !XRegistry::ValueExists(L"InstalledDefault");
    // A stored name wins over the older setting. An empty one counts as missing, so the older
    // setting then decides.
    return SettingsKey{profileKey}.Text(L"AlbumArtStr", usesFolderName ? L"Folder.jpg" : L"");
}

RipSettings RipSettings::Load(const XStr &profileKey, const CDDADrive &drive)
{
    // Lives until the function returns, and so spans the reads in the helpers, too.
    const XRegistrySnapshot snapshot;
    const SettingsKey key{profileKey};
    RipSettings settings;
    settings.ProfileKey = profileKey;
    // The stored number is the position in RippingMethod, so the order of that enum must not
    // change. A number above 2 is ignored, which leaves Burst.
    if (const int32_t method = key.Number(L"RippingMethod"); method <= 2)
        settings.Method = static_cast<RippingMethod>(method);
    settings.MayVerify = !key.Number(L"NoCorrivex") && QXGlobalOptions::allowInternetAccess();
    settings.NoCVDiffPressing = key.Number(L"NoCVDiffPressing");
    settings.DbDInterpolate = key.Number(L"DbDInterpolate");
    settings.WhenRipping = key.Number(L"WhenRipping");
    settings.DisableTagWriting = key.Number(L"DisableTagWriting");
    settings.WriteTagElements = key.Text(L"WriteTagElements");
    settings.AlbumArtName = LoadAlbumArtName(profileKey);
    settings.AlbumArtResize = static_cast<uint32_t>(key.Number(L"AlbumArtResize", 1000));
    settings.AlbumArtResizeKB = static_cast<uint32_t>(key.Number(L"AlbumArtResizeKB", 750));
    LoadDrive(settings, drive);
    // Method must have been read by now.
    if (settings.Method == RippingMethod::Secure)
        LoadSecure(settings, key);
    return settings;
}
