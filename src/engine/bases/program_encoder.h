#pragma once

#include "core/process/helper_program.h"
#include "engine/bases/encoder.h"

// The base class of encoders that run a program. The program reads the audio from its standard input and
// writes the file. For the destination "[memory]" it writes to its standard output, and each block returns
// the data written since the last one.
class clProgramEncoder : public clEncoder
{
protected:
    explicit clProgramEncoder(const wchar_t *writeFailure = L"Error writing audio data to StdIn Pipe")
        : writeFailure_(writeFailure)
    {
    }

    // For Begin. Adds the destination as the last argument.
    bool StartProgram(XStrList arguments, const STQxEncoderFluid &conversion);
    // The same with complete arguments.
    bool StartProgram(XStrList arguments, HelperSetup setup);
    bool Send(const void *bytes, size_t count);
    // Closes the program's input and waits until it ends.
    bool Finish(uint32_t timeoutMs = 90000);

    // Checks that the file is complete, since some programs don't notice a full disk.
    virtual bool IsComplete(const XStr &) const { return true; }

    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    bool CanEncodeToMemory() const override { return true; }

    HelperProgram program_;

private:
    const wchar_t *const writeFailure_;
    bool inMemory_ = false;
    bool finished_ = false;
    XMem encoded_;
};

// Runs a program with the option that prints its version, and returns that text.
XStr GetProgramVersion(const XStrList &arguments);
