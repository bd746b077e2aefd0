#pragma once

#include "core/memory.h"
#include "core/process/child_process.h"

#include <span>

struct HelperSetup {
    bool FeedInput = false;   // through Write; otherwise it reads the file, or nothing
    XFileName InputFile = {};
    bool CatchOutput = false;                  // for Read and TakeOutput; otherwise it is thrown away
    bool MayRunAhead = true;                   // of Read, by as much as a large pipe holds
    int QuitDescriptor = -1;                   // once this is readable the program is not needed any more
    uint32_t LongestStallMs = WaitForever;     // in which it takes nothing of its input
    XFileName Folder = {};                     // where it works; empty: where we do
    uint32_t LongestSilenceMs = WaitForever;   // in which Read gets nothing of its output
    std::map<std::string, std::string> Environment = {};   // added to ours
};

// A program that does a part of the work: an encoder, a decoder, one of our own helpers. Whichever way the
// caller waits, for room in the program's input, for output or for its end, all three streams move, so that
// neither side ever waits for the other. Every wait ends when the thread is aborted.
class HelperProgram
{
public:
    // The first argument is a path, or a name for FindHelperProgram. One object runs one program.
    bool Start(XStrList arguments, const HelperSetup &setup = {});

    bool Write(const void *bytes, size_t count);   // all of it
    size_t Read(void *buffer, size_t count);       // less when the output has ended or stays away
    XMem TakeOutput();                             // what came until now
    // Of its standard error, since the last call. Output comes in, too, until so much is there untaken.
    XStrList TakeErrorLines(size_t outputLimit = 1 << 20);

    // Closes its input, waits for its end and kills it when the time is over. True when the program says that
    // all went well. What it wrote last can still be read.
    bool Finish(uint32_t timeoutMs = WaitForever);
    void Kill();
    bool WasStopped() const { return stopped_; }   // by the quit descriptor or an abort of the thread
    bool WasTooSlow() const { return outOfTime_; }
    int ExitCode() const { return process_.ExitCode(); }
    // Why it could not start or did not finish, with its own last words.
    XStr GetFailureText() const;

private:
    bool Exchange(std::span<const char> &input, size_t outputLimit, uint32_t timeoutMs, int childEnd = -1);
    void Feed(std::span<const char> &input);
    void DropTakenOutput();

    XWorkerProcess process_;
    XStr name_;
    int quit_ = -1;
    uint32_t longestStallMs_ = WaitForever;
    uint32_t longestSilenceMs_ = WaitForever;
    int startError_ = 0;
    bool stopped_ = false;
    bool outOfTime_ = false;
    XMem output_;
    size_t outputTaken_ = 0;
    std::string errors_;
    size_t errorsTaken_ = 0;
};

// Beside our own program, among its resources, or where the system keeps programs; a path stays as it is.
XStr FindHelperProgram(std::wstring_view name);

// Runs a program on our own standard streams and answers its status as the system reports it: 0 when all went
// well. Every argument reaches it as it stands; no shell is involved.
int RunShellCommand(XStrList arguments);
