#pragma once

#include "core/text/text.h"

#include <vector>

// An error that concerns a single file of a batch.
struct STFileError {
    XStr File;
    XStr Text;
};

// Where a module reports its progress and errors. Nothing is written to the descriptors 0 and -1.
struct STNStdReport {
    int hFileError = 0;
    int hFileInfo = 0;
    int hFileDebug = 0;
    int hFileDamage = 0;     // 0: damage is reported to hFileInfo
    XStr DamagedFile = {};   // damage is reported with this name; for a source that consists of several files
    XStr FailedFile = {};    // the file that errors are about; see About
    std::vector<STFileError> *FileErrors = nullptr;   // if set, it gets the errors about a file

    STNStdReport About(const XStr &file) const
    {
        STNStdReport report = *this;
        report.FailedFile = file;
        return report;
    }
};

// Each function writes one line at once. The name of the function follows the text in square brackets.
void StdReportDebug(std::wstring_view text, const STNStdReport &report, const char *function = nullptr,
                    bool lineEnd = true, std::wstring_view prefix = {});
void StdReportInfo(std::wstring_view text, const STNStdReport &report, const char *function = nullptr);
// Reports that a file is damaged or incomplete, so that some of its audio or tags may be lost. A conversion
// then neither deletes nor replaces the file.
void StdReportDamage(std::wstring_view text, const STNStdReport &report, const char *function = nullptr);
void StdReportError(std::wstring_view text, const STNStdReport &report, const char *function = nullptr);
