#pragma once

#include "cdrip/rip_context.h"
#include "core/files/folders.h"

// The log of a rip. All of it goes to the debug log; the Secure method can keep it as a UTF-16 file, to which
// later rips append.
class RipLog
{
public:
    explicit RipLog(const RipContext &rip) : rip_(rip) {}

    // Opens the file and writes the header, with the text behind the table of contents.
    void Begin(bool verificationActive, const XStr &text);
    void Write(const XStrList &lines);
    // Closes the file. A log whose folder was not known at first now moves to the ripped file, or goes when
    // there is none.
    void End(const XStr &firstRippedFile);
    void Abandon();   // notes that the rip was stopped, and leaves the file where it is

private:
    XStr GetLogFileName(const XStr &folder) const;
    void WriteText(const XStr &text);
    void AddError(const XStr &line) const;

    const RipContext &rip_;
    std::optional<XTempFolder> temporaryFolder_;
    XFile file_;
};
