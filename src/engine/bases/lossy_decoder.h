#pragma once

#include "engine/bases/decoder.h"

// The base class of decoders whose codecs return floating-point samples. The user chooses the output format,
// unless the conversion needs the highest quality or reproducible samples.
class clLossyDecoder : public clDecoder
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    enum SampleType : uint32_t { Int16, Int24, Int32, Float32, Int16Dithered, Int24Dithered };
    static constexpr ModuleOption SampleTypeOption(const wchar_t *settingsPath)
    {
        return {L"Output",
                settingsPath,
                {L"16 bit", L"24 bit", L"32 bit", L"32 bit IEEE Float", L"16 bit (dithered)",
                 L"24 bit (dithered)"}};
    }

    bool IgnoresSettings() const { return ignoreSettings_ || isChecksumming_; }
    bool WantsFloat() const { return wantsBest_ || isScanningGain_; }   // samples may exceed full scale
    SampleType ChooseSampleType(const wchar_t *settingsPath) const;     // from this setting

    // Sets stream_.Format. More than two channels get the usual speaker positions.
    void SetFormat(uint32_t channels, uint32_t rate, SampleType type);
    // Fills the block with interleaved samples in that format. The samples are not copied if no conversion is
    // needed. Dither changes them.
    void Deliver(float *samples, size_t count, STQxAudioBlock &block);

    // Reports damaged audio, once per file. Returns false if decoding must stop, since the user has chosen to
    // treat damage as an error.
    enum Damage : uint32_t { IsInformation, IsError, IsIgnored };
    bool AcceptDamage(const wchar_t *message, const char *function, uint32_t choice = IsInformation);

    bool isScanningGain_ = false;
    bool damageReported_ = false;   // since decoding began

private:
    bool wantsBest_ = false;
    bool isChecksumming_ = false;
    uint16_t ditheredBits_ = 0;   // 0: no dither
    XMem delivered_;
};
