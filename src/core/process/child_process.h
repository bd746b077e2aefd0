#pragma once

#include "core/text/string_list.h"
#include "core/threads/descriptors.h"

#include <map>
#include <string>

#include <sys/types.h>

// A child process, the ends of its pipes, and what became of it. It ends with this process at the latest.
class XWorkerProcess
{
public:
    enum Pipes { InputPipe = 1, OutputPipe = 2, ErrorPipe = 4 };

    int m_StdIn = -1;    // written by us
    int m_StdOut = -1;   // read by us
    int m_StdErr = -1;
    pid_t m_Process = 0;                        // 0 when there is none, or no longer
    std::map<std::string, std::string> m_env;   // added to our environment
    XFileName m_folder;                         // where the child works; empty: where we do
    bool m_leadsGroup = false;                  // whatever it starts is killed together with it

    XWorkerProcess() = default;
    ~XWorkerProcess() { Close(EndTimeMs); }
    XWorkerProcess(const XWorkerProcess &) = delete;
    XWorkerProcess &operator=(const XWorkerProcess &) = delete;

    // The first argument is the program's path; a descriptor of -1 is the null device. A previous child is
    // ended first. False with errno.
    bool StartWithDescriptors(const XStrList &arguments, int input, int output, int errors);
    // Streams without a pipe are the null device; for the input another descriptor may be given.
    bool Start(const XStrList &arguments, int pipes, int input = -1);

    // Closes the child's input and waits for its end. False when the time is over first.
    bool Wait(uint32_t timeoutMs, int *exitCode = nullptr);
    void Close(uint32_t timeoutMs, int *exitCode = nullptr);   // kills it after that time
    void Terminate(uint32_t timeoutMs);   // the same, but the child is asked to end first
    void Detach();
    bool HasExited();
    int ExitCode() const;   // of the last child; -1 when it was killed, crashed or never ran
    int WaitStatus() const { return waitStatus_; }   // the same as the system reports it

private:
    static constexpr uint32_t EndTimeMs = 2000;

    void ClosePipes();
    pid_t SignalTarget() const;

    int waitStatus_ = -1;
};

// This program again, as a worker that follows the command file.
XStrList MakeWorkerArguments(std::wstring_view commandFile);
// A command file: 4 bytes a character, nothing before or behind.
bool WriteWideTextFile(std::wstring_view path, std::wstring_view text);
