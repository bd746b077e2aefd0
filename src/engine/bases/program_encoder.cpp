/*
 * Encodes by running a program: StartProgram launches it, Encode feeds it audio through Send, and
 * Finish closes its input and waits. Finish can run early, on the last block in memory mode or
 * after a failed write, and finished_ then tells End not to wait again.
 */
#include "engine/bases/program_encoder.h"

#include "core/files/file.h"
#include "core/text/text_tools.h"

bool clProgramEncoder::StartProgram(XStrList arguments, const STQxEncoderFluid &conversion)
{
    inMemory_ = conversion.Destination == L"[memory]";
    // Creating the file here reports a destination that can't be written before the program
    // starts.
    if (!inMemory_ && !XFile().Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.",
                    "BeginConversion");
    arguments.Add(inMemory_ ? XStr(L"-") : conversion.Destination);
    return StartProgram(std::move(arguments), {.FeedInput = true, .CatchOutput = inMemory_});
}

bool clProgramEncoder::StartProgram(XStrList arguments, HelperSetup setup)
{
    finished_ = false;
    // Replaces any input timeout that the caller has put into setup.
    setup.InputTimeoutMs = 90000;
    StdReportDebug(L"Encoder command line: " + arguments.ToCommandLine(), report_);
    return program_.Start(std::move(arguments), setup) || Fail(program_.GetFailureText(), "BeginConversion");
}

bool clProgramEncoder::Send(const void *bytes, size_t count)
{
    if (program_.Write(bytes, count))
        return true;
    // If the program was stopped, encoding ends without a message.
    if (program_.WasStopped())
        return false;
    Fail(writeFailure_, "EncodeBlock");
    (void)Finish();   // reports the reason
    return false;
}

bool clProgramEncoder::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    if (!Send(audio.Data(), audio.Used))
        return false;
    if (!inMemory_)
        return true;
    // A program may write its last data only after its input is closed, so it must end before the
    // output is taken.
    if (block.Last && !Finish())
        return false;
    // The member keeps the data alive after the return, until the next call replaces it.
    encoded_ = program_.TakeOutput();
    block.Data = encoded_.data();
    block.Length = static_cast<uint32_t>(encoded_.size());
    output_.CopyToExtensible(block.Info.WFXEx);
    return true;
}

bool clProgramEncoder::Finish(uint32_t timeoutMs)
{
    finished_ = true;
    if (program_.Finish(timeoutMs))
        return true;
    if (program_.WasTooSlow())
        Fail(L"Decoder unresponsive, terminating.", "EndConversion");
    if (!program_.WasStopped())
        Fail(program_.GetFailureText(), "EndConversion");
    return false;
}

bool clProgramEncoder::End(STQxEncoderFluid &conversion)
{
    // After an error, killing the program avoids the wait of up to 90 seconds in Finish.
    if (conversion.Error)
        program_.Kill();
    if (conversion.Error || finished_)
        return true;
    if (!Finish())
        return false;
    return inMemory_ || IsComplete(conversion.Destination) ||
           Fail(L"Error writing to file '" + conversion.Destination + L"', disk full?", "EndConversion");
}

XStr GetProgramVersion(const XStrList &arguments)
{
    HelperProgram program;
    if (!program.Start(arguments, {.CatchOutput = true}) || !program.Finish(5000))
        return {};
    const XMem text = program.TakeOutput();
    return XStr::FromUTF8(AsText(text));
}
