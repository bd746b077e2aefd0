#pragma once

#include "cdrip/rip_context.h"
#include "core/files/emptied_folders.h"
#include "core/files/folders.h"

#include <list>

// The log of a rip. It is written to the debug log and, if the Secure method's settings ask for it, to a
// UTF-16 file, by default next to the outputs, to which later rips append. If the encoders of the profile
// write to different folders, each folder gets a file, which describes only the outputs there.
class RipLog
{
public:
    explicit RipLog(const RipContext &rip) : rip_(rip) {}

    // Opens the files and writes the header: the table of contents, then the text.
    void Begin(bool verificationActive, const XStr &text);
    void Write(const XStrList &lines);
    // Writes how well the tracks were ripped, and closes the files. The results are those of the queued
    // tracks.
    void End(const std::vector<std::optional<RipResult>> &results);
    // Ends the log of an incomplete rip. The last line says whether the user stopped it. If there was another
    // reason, the caller has to write it before.
    void Abandon(bool byUser);

private:
    struct LogFile {
        XStr Path;
        std::vector<size_t> Encoders;   // STTrackEncoder::EncoderIndex of the outputs that it describes
        // Set if no output has a path yet. The file is then moved at the end, or deleted when nothing was
        // ripped.
        std::optional<XTempFolder> TemporaryFolder = {};
        XFile File = {};
        bool IsNew = false;   // holds no earlier log
        std::set<XStr> NewFolders = {};
        bool HasWriteError = false;
    };

    XStr GetLogFileName(const XStr &rippedTo) const;
    bool IsNextToFiles() const;
    void ChooseFiles(const std::vector<const STTrackEncoder *> &outputs);
    void WriteText(LogFile &log, const XStr &text);
    XStr MakeSummary(const std::vector<size_t> &encoders,
                     const std::vector<std::optional<RipResult>> &results) const;
    bool WasAllCancelled(const LogFile &log) const;
    void Close(LogFile &log, const XStr &firstRippedFile);
    void ReportWriteError(LogFile &log);
    void AddError(const XStr &line) const;

    const RipContext &rip_;
    std::list<LogFile> files_;
};
