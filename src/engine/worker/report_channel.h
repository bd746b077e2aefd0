#pragma once

#include "core/report.h"
#include "core/threads/events.h"
#include "core/threads/pipe_pair.h"
#include "engine/worker_status.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>

#include <unistd.h>

// Sends the worker's messages to the process that started it: status and information lines to standard
// output, error lines to standard error. Modules report through pipes, which a thread reads. Lines are never
// mixed.
class ReportChannel
{
public:
    ReportChannel();
    ~ReportChannel();
    ReportChannel(const ReportChannel &) = delete;
    ReportChannel &operator=(const ReportChannel &) = delete;

    const STNStdReport &Report() const { return report_; }   // for the modules and the worker itself
    // For what reads the source: damage that it reports is the source's.
    const STNStdReport &SourceReport() const { return sourceReport_; }

    // Call this if a parent process reads the status lines. Nothing else is then written to the standard
    // streams.
    void ConnectToParent();
    void SetSilent() { silent_ = true; }
    bool SendErrorsTo(const XStr &path);

    // Writes a status line, if a parent process reads them.
    void SendStatus(WorkerStatus status, const XStr &text = {});
    // Writes text for the user, if the worker was started from a terminal.
    void Print(std::wstring_view text, bool lineEnd = true);

    // Forwards all lines that modules have reported until now. Returns whether there was any error line.
    bool ForwardAndCheckErrors();
    // The same without forwarding, so that it may miss the latest error line. For the block loop.
    bool HasSeenErrors() const { return hadErrors_; }
    // Also forwards all lines. Returns whether any damage of the source was reported.
    bool IsSourceDamaged();
    // The pipe to the parent process; -1 if there is none.
    int ParentDescriptor() const { return toParent_ ? output_.fd() : -1; }

private:
    struct InformationPipe : XPipePair {
        std::string UnfinishedLine;
    };

    void ForwardLinesUntilStopped();
    void ForwardLines();
    std::string ForwardInformation(InformationPipe &pipe);   // returns the lines
    void WriteStatus(WorkerStatus status, const XStr &text);
    void Write(const clFD &output, std::string_view bytes);

    std::mutex mutex_;   // guards the read ends and the two outputs
    XPipePair errors_;
    InformationPipe information_;
    InformationPipe damage_;
    clSignal stop_;
    clFD output_ = clFD::dupOf(STDOUT_FILENO);
    clFD errorOutput_ = clFD::dupOf(STDERR_FILENO);
    clFD debugLog_;
    std::atomic<bool> hadErrors_ = false;
    std::atomic<bool> isSourceDamaged_ = false;
    std::atomic<bool> toParent_ = false;
    std::atomic<bool> silent_ = false;
    STNStdReport report_;
    STNStdReport sourceReport_;
    std::thread thread_;
};
