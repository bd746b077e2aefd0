#pragma once

#include "audio/audio_block.h"

// Interleaved samples of any type as numbers of full scale 1. Indexes count single-channel samples: sample i
// belongs to channel i modulo the channel count. Whoever works on many samples takes them in one call.
class XSampleView
{
public:
    XSampleView() = default;
    // With an option string the 16- and 24-bit samples written are cut from 32 bits, without one they are
    // rounded to the nearest step.
    XSampleView(void *data, const XWaveFormat &format, std::wstring_view options = {})
    {
        Reset(data, format, options);
    }
    XSampleView(const XAudioBlock &block, size_t firstSample = 0, std::wstring_view options = {});

    void Reset(void *data, const XWaveFormat &format, std::wstring_view options = {});
    void SetData(void *data) { data_ = static_cast<uint8_t *>(data); }

    // Samples of other types than PCM of 8 to 32 bits and float read as 0 and are not written.
    void SetSample(size_t index, double value);
    void GetSamples(size_t first, size_t count, double *values) const;
    void SetSamples(size_t first, size_t count, const double *values);
    void SetSamples(size_t first, size_t count, const float *values);

private:
    template <class Value>
    void Write(size_t first, size_t count, const Value *values);

    uint8_t *data_ = nullptr;
    uint16_t bits_ = 0;
    bool isFloat_ = false;
    bool cut_ = false;
};
