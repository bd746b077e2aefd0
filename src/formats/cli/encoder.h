#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"
#include "engine/bases/program_encoder.h"
#include "formats/cli/description.h"
#include "tags/tag.h"

// The base of encoders that are no more than a program with its own command line. An "encoder.txt" describes
// the program; the user's settings are its command line, in which [outfile], [infile] and the variables of
// output names stand for their values. The program reads the audio from its standard input or, when the
// command line names [infile], from a WAV file.
class clEncoder_CLI : public clProgramEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool EndConversion(STQxEncoderFluid &fluid, bool &writeTags) override;

protected:
    explicit clEncoder_CLI(const wchar_t *registeredName);

    // A last word on the format that the program gets and on its command line.
    virtual void PrepareCommand(XWaveFormat &, XStr &) const {}
    // What the command line comes to for that source, in bits per second; 0 when it does not say.
    virtual int64_t BitRateOf(const XStr &command, const XWaveFormat &source) const;

    const EncoderDescription &Describe() const override { return about_; }
    bool Begin(STQxEncoderFluid &fluid) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    bool NeedsHighQuality(const XListElementValue &options) const override;
    bool TakesMemory() const override { return false; }

private:
    bool ChooseCommand();
    bool ChooseOutputFile(const STQxEncoderFluid &fluid);
    bool OpenAudioFile(const STQxEncoderFluid &fluid);
    bool CompleteAudioFile();
    void SetVariables(const STQxEncoderFluid &fluid);
    void SetFileVariables(const XStr &name, const XStr &path);
    XStrList Arguments(const XStr &program, const XStr &command) const;
    bool RunToItsEnd();
    bool TakeOutput(const STQxEncoderFluid &fluid);
    void RunAfterwards(const STQxEncoderFluid &fluid);

    const CLIDescription description_;
    const EncoderDescription about_;
    XStr encoder_;   // the program
    XStr command_;
    bool hasWaveHeader_ = true;
    NTag variables_;

    XTempFileNoCreate written_;   // when the program insists on another extension
    XTempFileNoCreate audioPath_;
    XFile audio_;
    uint64_t audioBytes_ = 0;
    bool hasLargeHeader_ = false;
};
