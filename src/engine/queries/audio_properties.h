#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

// How a file's audio is described to the user, in the units that the settings choose. A text is empty where
// there is nothing to say.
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
int64_t DSDBitRate(const XStr &type);   // of one channel; the type as the property "DSD Type" tells it

bool IsLosslessQuality(const XStr &audioQuality);   // by the property "Audio Quality"
bool IsLosslessSource(const XStr &extension, const XStr &audioQuality);
