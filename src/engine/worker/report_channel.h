#pragma once

#include "core/report.h"
#include "core/threads/descriptors.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>

// How a worker talks to whoever started it: status lines and information on standard output, errors on
// standard error. What the modules report reaches it through pipes that a thread keeps empty. Every line
// leaves whole.
class ReportChannel
{
public:
    ReportChannel();
    ~ReportChannel();
    ReportChannel(const ReportChannel &) = delete;
    ReportChannel &operator=(const ReportChannel &) = delete;

    const STNStdReport &Report() const { return report_; }   // for the modules and the worker itself
    const STNStdReport &DecoderReport() const { return decoderReport_; }

    // A parent reads the status lines: nothing else may reach the standard streams any more.
    void ServeParent();
    void SetSilent() { silent_ = true; }
    bool SendErrorsTo(const XStr &path);

    // "MSGTO: zKT: " and the text, when a parent reads them.
    void SendStatus(std::wstring_view text);
    // For people, when nobody else listens.
    void Print(std::wstring_view text, bool lineEnd = true);

    // Passes on all that the modules have reported until now, and tells whether there was ever an error line.
    bool HadErrors();
    // The same without the passing on: an error line of this moment may show a little later.
    bool SawErrors() const { return hadErrors_; }
    // Whether the decoder has had anything to say against its file.
    bool DecoderWarned();
    // Where a parent reads the status lines; -1 when there is none.
    int ParentDescriptor() const { return toParent_ ? output_ : -1; }

private:
    struct InformationPipe {
        int Ends[2] = {-1, -1};
        std::string UnfinishedLine;
    };

    void PassOnUntilStopped();
    void PassOn();
    std::string PassOnInformation(InformationPipe &pipe);   // returns the lines
    void Write(int descriptor, std::string_view bytes);

    std::mutex mutex_;   // guards the reading ends and the two outputs
    int errors_[2] = {-1, -1};
    InformationPipe information_;
    InformationPipe decoderInformation_;
    int stop_[2] = {-1, -1};
    int output_ = 1;
    int errorOutput_ = 2;
    int debugLog_ = -1;
    std::atomic<bool> hadErrors_ = false;
    std::atomic<bool> decoderWarned_ = false;
    std::atomic<bool> toParent_ = false;
    std::atomic<bool> silent_ = false;
    STNStdReport report_;
    STNStdReport decoderReport_;
    std::thread thread_;
};
