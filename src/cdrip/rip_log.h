#pragma once

#include "cdrip/rip_context.h"
#include "core/files/folders.h"

// The log of a rip. It is written to the debug log and, if the Secure method's settings ask for it, to a
// UTF-16 file, to which later rips append.
class RipLog
{
public:
    explicit RipLog(const RipContext &rip) : rip_(rip) {}

    // Opens the file and writes the header: the table of contents, then the text.
    void Begin(bool verificationActive, const XStr &text);
    void Write(const XStrList &lines);
    // Closes the file. If its folder was not known at the start, it is now moved to the folder of the first
    // ripped file, or deleted when nothing was ripped.
    void End(const XStr &firstRippedFile);
    // Writes "User Stopped Ripping", the last line in the log of every incomplete rip, and calls End. The
    // path is empty if the rip has left no files. If there was another reason, the caller has to write it
    // before.
    void Abandon(const XStr &firstRippedFile);

private:
    XStr GetLogFileName(const XStr &rippedTo) const;
    bool IsNextToFiles() const;
    void WriteText(const XStr &text);
    void ReportWriteError();
    void AddError(const XStr &line) const;

    const RipContext &rip_;
    std::optional<XTempFolder> temporaryFolder_;
    XFile file_;
    bool hasWriteError_ = false;
};
