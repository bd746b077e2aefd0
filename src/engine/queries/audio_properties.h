#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

// Texts that describe a file's audio to the user, in the units of the settings. Empty if a value is unknown.
struct STAudioPropTexts {
    XStr SampleRate;
    XStr BitDepth;   // of lossless audio
    XStr Channels;
    XStr BitRate;
    XStr Compression;
    XStr FileSize;
    XStr UncompressedSize;
    XStr Length;
};
STAudioPropTexts FormatAudioProperties(std::wstring_view fileName, const NTag &properties,
                                       const STQxAudioInfo &info);

XStr FormatBitDepth(const XWaveFormat &format);
int64_t DSDBitRate(const XStr &type);   // of one channel, for a value of the property "DSD Type"

bool IsLosslessQuality(const XStr &audioQuality);   // by the property "Audio Quality"
bool IsLosslessSource(const XStr &extension, const XStr &audioQuality);
