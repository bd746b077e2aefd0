#pragma once

#include "cdrip/drive/drives.h"

enum class RippingMethod { Burst, Secure, PlayerEmulation };   // users know the last one as "DbD"

constexpr int32_t DefaultCacheKB = 1024;

// Returns the naming pattern of the cover file; empty if none is written. If no name is stored, an older
// setting can mean "Folder.jpg".
XStr LoadAlbumArtName(const XStr &profileKey);

// The settings of a profile and a drive, read when a rip starts. Most fields are named after their stored
// values; missing values are replaced by their defaults.
struct RipSettings {
    static RipSettings Load(const XStr &profileKey, const CDDADrive &drive);

    XStr ProfileKey;
    RippingMethod Method = RippingMethod::Burst;
    bool MayVerify = false;          // compare the tracks with the Corrivex database
    bool NoCVDiffPressing = false;   // do not compare them with other pressings
    bool DbDInterpolate = false;     // PlayerEmulation also interpolates frames with C2 errors
    // Where files are written. 0: next to the final name, 1: to a temporary folder, else: to the final name.
    int32_t WhenRipping = 0;

    // Settings of the drive. Speeds are multiples of real time; 0 is the maximum speed.
    int32_t SampleOffset = 0;
    bool OverRead = false;    // the drive can read the lead-in and the lead-out
    bool UseC2 = false;       // ask the drive which frames it could not correct
    bool UseC2Safe = false;   // read only two frames per command
    int32_t DriveCacheKB = 0;
    bool DriveCacheFUADisable = false;   // only listed in the log
    int32_t SpinUpMs = 0;
    int32_t RipSpeed = 0;
    int32_t RipSpeedSecurePass2 = 0;
    int32_t RipSpeedSecureBad = 0;

    // Settings of the Secure method. A limit of 0 means none. "Ultra" means passes after the second one.
    bool UltraEnabled = false;
    bool UltraVarySpeed = false;
    int32_t UltraMinPasses = 0;
    int32_t UltraMaxPasses = 0;
    int32_t UltraFinishAfterCleanPasses = 0;
    int32_t MaxReReads = 0;
    int32_t AbortAfterReRipFrames = 0;   // bad frames
    int32_t AbortAfterUnRecFrames = 0;   // unrecoverable frames
    int32_t AbortAfterTime = 0;          // minutes
    bool SecureInterpolate = false;
    bool ErrorIfInsecure = false;
    bool ErrorIfNotVerified = false;
    bool SecureCancelIfInsecure = false;
    bool LogWriteToFile = false;
    bool LogBadFrames = false;
    bool NoLogAddToInfo = false;
    XStr LogFileName;

    // Settings of the tags.
    bool DisableTagWriting = false;
    XStr WriteTagElements;
    XStr AlbumArtName;   // the naming pattern of the cover file; empty: no file
    // The limits of the pictures in tags and of the cover file. 0 means none.
    uint32_t AlbumArtResize = 0;   // pixels
    uint32_t AlbumArtResizeKB = 0;
};
