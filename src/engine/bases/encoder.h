#pragma once

#include "audio/format_converter.h"
#include "audio/speaker_layout.h"
#include "core/text/options.h"
#include "engine/bases/module_option.h"
#include "engine/module.h"
#include "engine/no_file.h"

#include <optional>

// The information line of encoders that have decoded and compared their file.
constexpr std::wstring_view PassedVerificationMessage = L"Audio File Passed Verification";

// The constant properties of an encoder.
struct EncoderDescription {
    const wchar_t *Extension;   // or NoFileExtension
    bool IsLossless = false;
    std::span<const ModuleOption> Options = {};
    std::span<const std::wstring_view> Flags = {};   // further properties that are true
    // An effect as "effect=options". A batch adds it to each conversion, and runs it again after the last
    // one.
    const wchar_t *RequiredEffect = nullptr;
};

// The base class of all encoders. It implements the properties, parses the option string, converts the sample
// format and checks the order of calls. A derived class writes one format.
class clEncoder : public EncoderModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &conversion) override;
    bool EncodeBlock(STQxAudioBlock &block) override;
    bool EndConversion(STQxEncoderFluid &conversion, bool &writeTags) override;

protected:
    virtual const EncoderDescription &Describe() const = 0;

    // Opens the output. options_ and source_ are set. Call SetOutputFormat here if Encode needs another
    // sample format than the source has.
    virtual bool Begin(STQxEncoderFluid &conversion) = 0;
    // The audio has the format output_. The block is the one that it came from: Encode can set its
    // ActionText, and returns the encoded data in it if no file is written. Only the last block may be empty.
    virtual bool Encode(XAudioBlock &audio, STQxAudioBlock &block) = 0;
    // Completes the file and checks that all of it was written. It is also called after a failure, to close
    // the file.
    virtual bool End(STQxEncoderFluid &conversion) = 0;

    // Properties that depend on an option string. They are read without a conversion.
    virtual void PlanOutputs(const XListElementValue &, STPlannedOutputs &) {}
    virtual int64_t EstimateFileSize(const XListElementValue &, const STQxAudioInfo &, int64_t) { return 0; }
    // The name and version of the codec's library or program, such as "FLAC 1.4.2".
    virtual XStr ComponentVersion() const { return {}; }
    // Returns how many channels the encoder writes of a source with this number.
    virtual uint16_t EncodedChannels(const XListElementValue &, uint16_t channels) const { return channels; }
    virtual bool NeedsHighQuality(const XListElementValue &) const { return false; }
    // For the destination "[memory]" no file is written, and each block returns the encoded data.
    virtual bool CanEncodeToMemory() const { return false; }

    // Sets output_, the format to which the audio is converted for Encode.
    bool SetOutputFormat(const XWaveFormat &output);
    // For formats that define the speakers for each number of channels. Fails if the source has other
    // speakers than this mask. Call it after SetOutputFormat; Encode then gets the channels in the order of
    // the mask.
    bool SetSpeakers(uint32_t channelMask);
    bool Fail(std::wstring_view message, const char *function = nullptr) const;
    // As Fail, if the codec has no such samples. Says what helps.
    bool FailForSampleType(std::wstring_view message, const char *function = nullptr) const;

    STNStdReport report_;
    XListElementValue options_;
    XWaveFormat source_;
    XWaveFormat output_;
    uint32_t batchId_ = 0;   // 0: no batch
    // The names of the events that cancel and pause the run, for programs that the encoder starts.
    XStr quitEvent_;
    XStr pauseEvent_;

private:
    XAudioFormatConverter converter_;
    XStr converterOptions_;
    std::optional<RearCentre> newRearCentre_;   // where to move this channel
    bool begun_ = false;
};

// The sample format of the options "channels", "freq" and "bits". Without an option, the value of the source
// is kept. "bits" is a number of integer bits, "float" or "64float".
XWaveFormat ChooseFormat(const XListElementValue &options, const XWaveFormat &source);
