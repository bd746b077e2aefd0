#pragma once

#include "core/process/helper_program.h"
#include "engine/bases/encoder.h"

// The base of encoders whose work is done by a program. It reads the audio on its standard input and writes
// the file itself; for the destination "[memory]" it writes to its standard output, and what has come from
// there goes back in each block.
class clProgramEncoder : public clEncoder
{
protected:
    explicit clProgramEncoder(const wchar_t *writeFailure = L"Error writing audio data to StdIn Pipe")
        : writeFailure_(writeFailure)
    {
    }

    // For Begin. The destination is no argument yet: it becomes the last one.
    bool StartProgram(XStrList arguments, const STQxEncoderFluid &fluid);
    // For arguments that are complete.
    bool StartProgram(XStrList arguments, HelperSetup setup);
    bool Send(const void *bytes, size_t count);
    // Waits for the program's end. It has all that it needs, so that this should not take long.
    bool Finish(uint32_t timeoutMs = 90000);

    // Whether the finished file is whole: some programs don't notice that the disk is full.
    virtual bool IsWhole(const XStr &) const { return true; }

    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;
    bool TakesMemory() const override { return true; }

    HelperProgram program_;

private:
    const wchar_t *const writeFailure_;
    bool inMemory_ = false;
    bool finished_ = false;
    XMem encoded_;
};

// Runs a program that only tells its version. Gives what it printed, its first line at least.
XStr AskForVersion(const XStrList &arguments);
