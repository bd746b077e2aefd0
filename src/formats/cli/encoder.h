#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"
#include "engine/bases/program_encoder.h"
#include "engine/effect_context.h"
#include "formats/cli/description.h"
#include "tags/tag.h"

// The base of encoders that run a program. "encoder.txt" describes the program. The user's settings are its
// command line, which may contain [outfile], [infile] and the variables of output names. The program reads
// the audio from its standard input or, if the command line contains [infile], from a WAV file.
class clEncoder_CLI : public clProgramEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool EndConversion(STQxEncoderFluid &conversion, bool &writeTags) override;

protected:
    explicit clEncoder_CLI(const wchar_t *registeredName);

    // Adapts the format of the program's input and its command line to each other.
    virtual void PrepareCommand(XWaveFormat &, XStr &) const {}
    // Returns the bit rate of the output in bits per second, or 0 if it is unknown.
    virtual int64_t BitRateOf(const XStr &command, const XWaveFormat &source) const;

    const EncoderDescription &Describe() const override { return about_; }
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    uint16_t EncodedChannels(const XListElementValue &options, uint16_t channels) const override;
    bool NeedsHighQuality(const XListElementValue &options) const override;
    bool CanEncodeToMemory() const override { return false; }

private:
    bool ChooseCommand();
    bool ChooseOutputFile(const STQxEncoderFluid &conversion);
    bool OpenAudioFile(const STQxEncoderFluid &conversion);
    bool CompleteAudioFile();
    void TraceSettings(bool readsFile) const;
    bool AllowsTags() const;   // whether the tags are written into the finished file
    void SetVariables(const STQxEncoderFluid &conversion);
    void SetFileVariables(const XStr &name, const XStr &path);
    XStrList Arguments(const XStr &program, const XStr &command) const;
    bool FinishProgram();
    bool EncodeAudioFile();
    bool TakeOutput(const STQxEncoderFluid &conversion);
    void RunProgramAfterEncoding(const STQxEncoderFluid &conversion);

    const CLIDescription description_;
    const EncoderDescription about_;
    XStr encoder_;   // path or name of the program
    XStr command_;
    bool hasWaveHeader_ = true;
    NTag variables_;

    XTempFileNoCreate written_;   // used if the program requires another extension
    XTempFileNoCreate audioPath_;
    XFile audio_;
    uint64_t audioBytes_ = 0;
    ProgressCallback showProgress_;
    int goOn_ = -1;   // readable while the run is not paused
    bool hasLargeHeader_ = false;
};
