#pragma once

#include "engine/bases/decoder.h"

// The base of the decoders whose codecs compute with floating-point samples. What becomes of these the user
// chooses, unless the conversion asks for the best or for the same each time.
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
    SampleType ChooseSampleType(const wchar_t *settingsPath) const;   // by that option

    // Makes stream_.Format. More than two channels stand for the usual speakers.
    void SetFormat(uint32_t channels, uint32_t rate, SampleType type);
    // Hands out interleaved samples in that format. They stay the caller's.
    void Deliver(float *samples, size_t count, STQxAudioBlock &block);

    // Tells once what is wrong with the audio. False when the user takes it for an error.
    enum Damage : uint32_t { IsInformation, IsError, IsIgnored };
    bool AcceptDamage(const wchar_t *message, const char *function, uint32_t choice = IsInformation);

    bool isScanningGain_ = false;
    bool toldDamage_ = false;   // since decoding began

private:
    bool wantsBest_ = false;
    bool isChecksumming_ = false;
    XStr dither_;
    XMem delivered_;
};
