#pragma once

#include "core/files/folders.h"
#include "engine/bases/encoder.h"
#include "formats/wavpack/audio_md5.h"
#include "formats/wavpack/input.h"

#include <optional>

// Writes WavPack files, which are lossless or lossy. A lossy file may get a correction file, which makes it
// lossless.
class clEncoder_WavPack : public clEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;
    bool NeedsHighQuality(const XListElementValue &options) const override;

private:
    struct Output {
        XFile File;
        std::vector<uint32_t> FirstBlocks;   // sizes of the blocks up to the first one with audio
        bool HasAudio = false;
        bool HasFailed = false;   // the library does not report all failed writes
    };
    static int WriteBlock(void *output, void *bytes, int32_t count);

    bool OpenFiles(const STQxEncoderFluid &conversion);
    bool Configure(const STQxEncoderFluid &conversion);
    bool AddWrapper(XMem &bytes);
    bool AddRiffHeader(const STQxEncoderFluid &conversion);
    bool FinishStream();
    bool CompleteFirstBlocks(Output &output);
    bool FailWith(const XStr &message);   // adds the library's message
    bool FailWriting();

    Output file_;
    Output correction_;
    XTempFileNoCreate correctionFile_;
    WavPackContext context_;
    bool isDSD_ = false;
    bool hasRounded_ = false;   // as Property::HasRounded
    std::optional<AudioMD5> md5_;
    std::vector<int32_t> samples_;
    uint64_t audioBytes_ = 0;
    XMem riffHeader_;
    XMem riffTrailer_;
};
