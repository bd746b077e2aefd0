/*
 * Turns the format, sizes and length of an audio file into texts for display. In
 * FormatAudioProperties the property "DSD Type" chooses between two paths: if it has a value, the
 * sample rate and bit rate derive from it, otherwise from the audio info. The file size and the
 * computed uncompressed size then give the compression.
 */
#include "engine/queries/audio_properties.h"

#include "audio/audio_texts.h"
#include "core/files/paths.h"
#include "core/text/number_format.h"

XStr FormatBitDepth(const XWaveFormat &format)
{
    return XStr::FromInt64(format.ValidBits()) + (format.IsFloat() ? L" bit floating point" : L" bit");
}

int64_t DSDBitRate(const XStr &type)
{
    const int factor = type.StartsWith(L"DSD128", true)   ? 2
                       : type.StartsWith(L"DSD256", true) ? 4
                       : type.StartsWith(L"DSD512", true) ? 8
                                                          : 1;
    // One channel of plain DSD carries 64 * 44100 = 2822400 bits per second, which is also the
    // result for a type not listed above. A type that starts with DSD256 gives 11289600.
    return 2822400 * factor;
}

STAudioPropTexts FormatAudioProperties(std::wstring_view fileName, const NTag &properties,
                                       const STQxAudioInfo &info)
{
    const XWaveFormat format(info);
    const XStr dsdType = properties.GetValue(L"DSD Type");
    const bool isDSD = !dsdType.IsEmpty();
    const int64_t fileSize = info.FileSize;
    // DSD counts as uncompressed, so its compression comes out as 0%.
    int64_t plainSize = isDSD ? fileSize : format->nAvgBytesPerSec * info.Lengthmsec / 1000;
    // An uncompressed file differs only by its headers.
    if (plainSize < fileSize || plainSize - fileSize < 1024)
        plainSize = fileSize;

    STAudioPropTexts texts;
    texts.SampleRate = isDSD ? dsdType : FormatSampleRate(format->nSamplesPerSec);
    texts.Channels = FormatChannels(format->nChannels);
    texts.BitRate = isDSD ? FormatBitRate(DSDBitRate(dsdType) * format->nChannels, 0, 0)
                          : FormatBitRate(info.bps, format->nChannels, format->nSamplesPerSec);
    if (IsLosslessSource(GetFileExtension(fileName), properties.GetValue(L"audio quality")))
        texts.BitDepth = isDSD ? L"1 bit" : FormatBitDepth(format);
    texts.FileSize = FormatSize(fileSize);
    texts.UncompressedSize = FormatSize(plainSize);
    if (fileSize && plainSize) {
        // The correction above keeps plainSize from being less than fileSize, so the percentage
        // can't be negative. The division rounds down: 2000 of 3000 bytes give 100 - 66 = 34%.
        texts.Compression = XStr::FromInt64(100 - fileSize * 100 / plainSize) + L"%";
        texts.FileSize += L"  (" + texts.Compression + L" Compressed)";
    }
    texts.Length = FormatLength(info.Lengthmsec);
    return texts;
}

bool IsLosslessQuality(const XStr &audioQuality)
{
    return audioQuality.Contains(L"lossless", true) || audioQuality.Contains(L"perfect", true);
}

bool IsLosslessSource(const XStr &extension, const XStr &audioQuality)
{
    return IsLosslessQuality(audioQuality) || extension.Equals(L".wav", true);
}
