#pragma once

#include "cdrip/drive/drives.h"

enum class RippingMethod { Burst, Secure, PlayerEmulation };

constexpr int32_t DefaultCacheKB = 1024;

// The settings of a profile and a drive, as they are when a rip starts. The fields have the names of the
// values, with the defaults filled in.
struct RipSettings {
    static RipSettings Load(const XStr &profileKey, const CDDADrive &drive);

    XStr ProfileKey;
    RippingMethod Method = RippingMethod::Burst;
    bool MayVerify = false;
    bool NoCVDiffPressing = false;
    bool DbDInterpolate = false;
    int32_t WhenRipping =
        0;   // outputs are written 0: beside their final name, 1: to a folder, else: in place

    // Of the drive. Speeds are multiples of real time, 0 being the fastest.
    int32_t SampleOffset = 0;
    bool OverRead = false;
    bool UseC2 = false;
    bool UseC2Safe = false;
    int32_t DriveCacheKB = 0;
    bool DriveCacheFUADisable = false;
    int32_t SpinUpMs = 0;
    int32_t RipSpeed = 0;
    int32_t RipSpeedSecurePass2 = 0;
    int32_t RipSpeedSecureBad = 0;

    // Of the Secure method. A limit of 0 is none.
    bool UltraEnabled = false;
    bool UltraVarySpeed = false;
    int32_t UltraMinPasses = 0;
    int32_t UltraMaxPasses = 0;
    int32_t UltraFinishAfterCleanPasses = 0;
    int32_t MaxReReads = 0;
    int32_t AbortAfterReRipFrames = 0;
    int32_t AbortAfterUnRecFrames = 0;
    int32_t AbortAfterTime = 0;   // minutes
    bool SecureInterpolate = false;
    bool ErrorIfInsecure = false;
    bool ErrorIfNotVerified = false;
    bool SecureCancelIfInsecure = false;
    bool LogWriteToFile = false;
    bool LogBadFrames = false;
    bool NoLogAddToInfo = false;
    XStr LogFileName;

    // Of the tags.
    bool DisableTagWriting = false;
    XStr WriteTagElements;
    XStr AlbumArtName;   // the pattern of the cover's file; empty for none
};
