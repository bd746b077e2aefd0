/*
 * Turns the floating-point samples of a codec into the format that the user or the conversion asks
 * for. Set collects what the conversion needs, ChooseSampleType derives a sample type from it, and
 * SetFormat stores that type in stream_.Format and ditheredBits_. Deliver relies on both, so
 * SetFormat must come before it.
 */
#include "engine/bases/lossy_decoder.h"

#include "audio/sample_view.h"
#include "audio/speaker_layout.h"
#include "core/random.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <span>
#include <utility>

// Adds triangular noise of up to one quantization step. XSampleView can't dither: with an option, it
// truncates instead of rounding.
static void AddDither(float *samples, size_t count, uint16_t bits)
{
    // For 16 bits this is 2^-31. The difference of two 16-bit random numbers lies within ±65535,
    // so the noise stays just below 2^-15, one step of a 16-bit sample at a full scale of 1.0.
    const float scale = std::ldexp(1.0f, 1 - bits - 16);
    std::mt19937 generator(XRandom::Next());
    for (float &sample : std::span(samples, count)) {
        const auto random = static_cast<uint32_t>(generator());
        sample +=
            scale * static_cast<float>(static_cast<int>(random >> 16) - static_cast<int>(random & 0xFFFF));
    }
}

bool clLossyDecoder::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::DecodeAs && value.Text1 == L"Highest Quality")
        wantsBest_ = true;
    else if (name == Property::ScanningReplayGain)
        isScanningGain_ = true;
    else if (name == Property::Checksumming)
        isChecksumming_ = true;
    return clDecoder::Set(name, value);
}

clLossyDecoder::SampleType clLossyDecoder::ChooseSampleType(const wchar_t *settingsPath) const
{
    // This test comes first, so a run that both scans gain and computes checksums gets Float32,
    // not Int16.
    if (WantsFloat())
        return Float32;
    return IgnoresSettings() ? Int16 : static_cast<SampleType>(ChosenOption(settingsPath));
}

void clLossyDecoder::SetFormat(uint32_t channels, uint32_t rate, SampleType type)
{
    const bool isDithered = type == Int16Dithered || type == Int24Dithered;
    const uint16_t bits = type == Int24 || type == Int24Dithered ? 24
                          : type == Int32 || type == Float32     ? 32
                                                                 : 16;
    // Zero for the other types, which also ends the dither of an earlier format.
    ditheredBits_ = isDithered ? bits : 0;
    if (isDithered)
        StdReportDebug(L"Using Dither: -dither=\"0\"", report_);
    stream_.Format.SetPCM(static_cast<uint16_t>(channels), rate, bits);
    if (type == Float32)
        stream_.Format.SetFormatTag(FormatTag::Float);
    StateSpeakers(stream_.Format, DefaultChannelMask(static_cast<uint16_t>(channels)));
}

void clLossyDecoder::Deliver(float *samples, size_t count, STQxAudioBlock &block)
{
    block.Length = static_cast<uint32_t>(stream_.Format.SamplesToBytes(count));
    if (stream_.Format.IsFloat()) {
        // The block points into the caller's buffer, which must stay valid while the block is
        // used.
        block.Data = reinterpret_cast<uint8_t *>(samples);
        return;
    }
    if (ditheredBits_)
        AddDither(samples, count, ditheredBits_);
    // The buffer never shrinks, and the next call overwrites its data.
    delivered_.resize(std::max<size_t>(delivered_.size(), block.Length));
    XSampleView(delivered_.data(), stream_.Format).SetSamples(0, count, samples);
    block.Data = delivered_.data();
}

bool clLossyDecoder::AcceptDamage(const wchar_t *message, const char *function, uint32_t choice)
{
    // A conversion keeps its source only if it knows about the damage.
    const bool isConversion = report_.hFileDamage != 0;
    // The exchange runs first, so even an ignored first report makes later calls return true at
    // once.
    if (std::exchange(damageReported_, true) || (choice == IsIgnored && !isConversion))
        return true;
    if (choice == IsError)
        return Fail(message, function);
    ReportDamage(message, function);
    return true;
}
