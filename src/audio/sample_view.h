#pragma once

#include "audio/audio_block.h"

// Reads and writes interleaved samples of any type as numbers from -1 to 1. An index counts samples of single
// channels, so that sample i belongs to channel i modulo the channel count. Calls for many samples at once
// are faster.
class XSampleView
{
public:
    XSampleView() = default;
    // With options, written 16-bit and 24-bit samples are truncated from 32 bits; without, they are rounded.
    XSampleView(void *data, const XWaveFormat &format, std::wstring_view options = {})
    {
        Reset(data, format, options);
    }
    XSampleView(const XAudioBlock &block, size_t firstSample = 0, std::wstring_view options = {});

    void Reset(void *data, const XWaveFormat &format, std::wstring_view options = {});
    void SetData(void *data) { data_ = static_cast<uint8_t *>(data); }

    // Only PCM with 8 to 32 bits and float are supported. Samples of other types are read as 0, and not
    // written. SetSamples returns whether samples were cut off, since integers can't exceed full scale.
    void SetSample(size_t index, double value);
    void GetSamples(size_t first, size_t count, double *values) const;
    bool SetSamples(size_t first, size_t count, const double *values);
    bool SetSamples(size_t first, size_t count, const float *values);

private:
    template <class Value>
    bool Write(size_t first, size_t count, const Value *values);

    uint8_t *data_ = nullptr;
    uint16_t bits_ = 0;
    bool isFloat_ = false;
    bool truncates_ = false;
};
