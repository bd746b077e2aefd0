#pragma once

#include "core/memory.h"
#include "core/process/child_process.h"

#include <span>

struct HelperSetup {
    bool FeedInput = false;   // input comes from Write; otherwise from InputFile, if set
    XFileName InputFile = {};
    bool CatchOutput = false;   // keep the output for Read and TakeOutput; otherwise it is discarded
    bool MayRunAhead = true;    // the program may write more than Read has requested, up to a large pipe
    int QuitDescriptor = -1;    // the program is stopped once this is readable
    uint32_t InputTimeoutMs = WaitForever;    // timeout for the program to accept input
    XFileName Folder = {};                    // the working folder; empty for that of this process
    uint32_t OutputTimeoutMs = WaitForever;   // timeout for Read to receive output
    bool LeadsGroup = false;                  // also suspend and kill all processes that the program starts
    uint32_t StopTimeMs = 0;   // when stopped, Finish first asks the program to exit, and waits this long
    std::map<std::string, std::string> Environment = {};   // added to the environment of this process
};

// Runs a helper program, such as an encoder or a decoder. Every function that waits serves all three streams
// meanwhile, so that the program and this process can't block each other. An abort of the thread interrupts
// each wait.
class HelperProgram
{
public:
    // The first argument is a path, or a name that FindHelperProgram finds. Each object can run one program.
    bool Start(XStrList arguments, const HelperSetup &setup = {});

    bool Write(const void *bytes, size_t count);   // returns true if all bytes were written
    size_t Read(void *buffer, size_t count);   // returns less at the end of the output or after the timeout
    XMem TakeOutput();                         // returns all pending output
    // Returns new lines of standard error. Receives output meanwhile, until outputLimit bytes are pending.
    XStrList TakeErrorLines(size_t outputLimit = 1 << 20);

    // Returns false if the program is still running after this time.
    bool WaitForExit(uint32_t timeoutMs);
    // Suspends the program until the descriptor is readable or the work has to stop.
    void SuspendUntilReadable(int descriptor);
    // Returns how many bytes of a file the program has read, or -1 if it doesn't have the file open.
    int64_t GetReadPosition(const XStr &path) const;

    // Closes the program's input and waits for it to exit; kills it after the timeout. Returns true if the
    // program reported success. Its last output can still be read.
    bool Finish(uint32_t timeoutMs = WaitForever);
    void Kill();
    bool WasStopped() const { return stopped_; }   // by the quit descriptor or an abort of the thread
    bool WasTooSlow() const { return outOfTime_; }
    int ExitCode() const { return process_.ExitCode(); }
    // Explains why the program did not start or failed, including its last error lines.
    XStr GetFailureText() const;

private:
    bool Exchange(std::span<const char> &input, size_t outputLimit, uint32_t timeoutMs, int childEnd = -1);
    void Feed(std::span<const char> &input);
    void DiscardReadOutput();
    void Terminate();

    XWorkerProcess process_;
    XStr name_;
    int quit_ = -1;
    uint32_t inputTimeoutMs_ = WaitForever;
    uint32_t outputTimeoutMs_ = WaitForever;
    uint32_t stopTimeMs_ = 0;
    int startError_ = 0;
    bool stopped_ = false;
    bool outOfTime_ = false;
    XMem output_;
    size_t outputRead_ = 0;
    std::string errors_;
    size_t errorsRead_ = 0;
};

// Searches beside this program, in its resource folders and in the system's folders; returns paths as given.
XStr FindHelperProgram(std::wstring_view name);

// Runs a program with the standard streams of this process, and returns its wait status, which is 0 on
// success. The program gets the arguments unchanged, because no shell is involved.
int RunShellCommand(XStrList arguments);
