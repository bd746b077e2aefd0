#pragma once

#include "audio/format_converter.h"
#include "core/text/options.h"
#include "engine/bases/module_option.h"
#include "engine/module.h"

// What an encoder answers about itself, as constants.
struct EncoderDescription {
    const wchar_t *Extension;   // ".IGNORE": writes no audio file
    bool IsLossless = false;
    std::span<const ModuleOption> Options = {};
    std::span<const std::wstring_view> Flags = {};   // further properties that it has
    // What a batch adds to each of its conversions, and runs when all are done: "effect=options".
    const wchar_t *BatchEffect = nullptr;
};

// The base of every encoder. It speaks the property protocol, reads the option string, puts the format
// converter in front and keeps the order of the calls; a format adds how its files are written.
class clEncoder : public EncoderModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &fluid) override;
    bool EncodeBlock(STQxAudioBlock &block) override;
    bool EndConversion(STQxEncoderFluid &fluid, bool &writeTags) override;

protected:
    virtual const EncoderDescription &Describe() const = 0;

    // Opens the output. options_ and source_ are set; ConvertTo says what Encode shall get instead of the
    // source's own format.
    virtual bool Begin(STQxEncoderFluid &fluid) = 0;
    // The block that the audio came in may take a status text. Empty audio comes only with the last block.
    virtual bool Encode(XAudioBlock &audio, STQxAudioBlock &block) = 0;
    // Completes the file and checks that all of it was written. Called also after a failure, to close what is
    // open.
    virtual bool End(STQxEncoderFluid &fluid) = 0;

    // Answers to questions about an option string, asked without a conversion.
    virtual void PlanOutputs(const XListElementValue &, STPlannedOutputs &) {}
    virtual int64_t EstimateFileSize(const XListElementValue &, const STQxAudioInfo &, int64_t) { return 0; }
    // The codec's name and version, "FLAC 1.4.2", from the library or program that does the work.
    virtual XStr ComponentVersion() const { return {}; }
    virtual bool NeedsHighQuality(const XListElementValue &) const { return false; }
    // The destination "[memory]": nothing is written, the encoded bytes go back in each block.
    virtual bool TakesMemory() const { return false; }

    bool ConvertTo(const XWaveFormat &output);
    bool Fail(std::wstring_view message, const char *function = nullptr) const;

    STNStdReport report_;
    XListElementValue options_;
    XWaveFormat source_;
    XWaveFormat output_;     // of the audio that Encode gets
    uint32_t batchId_ = 0;   // 0 outside of a batch
    XStr quitEvent_;         // set when the run is to end; for the programs that an encoder starts

private:
    XAudioFormatConverter converter_;
    XStr converterOptions_;
    bool begun_ = false;
};

// The output format that the options "channels", "freq" and "bits" ask for; what they leave out stays the
// source's. "bits" takes a number of integer bits, "float" or "64float".
XWaveFormat ChooseFormat(const XListElementValue &options, const XWaveFormat &source);
