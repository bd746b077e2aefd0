#pragma once

#include "core/text/string_list.h"
#include "core/threads/descriptors.h"
#include "platform/descriptor_owners.h"

#include <map>
#include <string>

#include <sys/types.h>

// A child process with pipes to its standard streams. It is killed if this process ends first.
class XWorkerProcess
{
public:
    enum Pipes { InputPipe = 1, OutputPipe = 2, ErrorPipe = 4 };

    clFD m_StdIn;    // this process writes to it
    clFD m_StdOut;   // this process reads from it
    clFD m_StdErr;
    pid_t m_Process = 0;                        // 0 if no child is running
    std::map<std::string, std::string> m_env;   // added to the environment of this process
    XFileName m_folder;                         // the working folder; empty for that of this process
    bool m_leadsGroup = false;                  // also kill all processes that the child has started

    XWorkerProcess() = default;
    ~XWorkerProcess() { Close(EndTimeMs); }
    XWorkerProcess(const XWorkerProcess &) = delete;
    XWorkerProcess &operator=(const XWorkerProcess &) = delete;

    // The first argument is the path of the program. A descriptor of -1 stands for /dev/null. A previous
    // child is terminated first. Returns false with errno on failure.
    bool StartWithDescriptors(const XStrList &arguments, int input, int output, int errors);
    // Streams without a pipe are connected to /dev/null. Another descriptor can be given as standard input.
    bool Start(const XStrList &arguments, int pipes, int input = -1);

    // Closes the child's input and waits for it to exit. Returns false after the timeout.
    bool Wait(uint32_t timeoutMs, int *exitCode = nullptr);
    void Close(uint32_t timeoutMs, int *exitCode = nullptr);   // kills the child after the timeout
    void Terminate(uint32_t timeoutMs);   // first asks the child to exit, then does the same
    void Detach();
    void Signal(int number) const;   // nothing happens if no child is running
    bool HasExited();
    int ExitCode() const;   // of the last child; -1 if it was killed, crashed or never started
    int WaitStatus() const { return waitStatus_; }   // as waitpid() returned it

private:
    static constexpr uint32_t EndTimeMs = 2000;

    void ClosePipes();
    pid_t SignalTarget() const;

    int waitStatus_ = -1;
};
