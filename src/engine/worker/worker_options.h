#pragma once

#include "core/report.h"
#include "engine/batch.h"
#include "engine/worker_command.h"

// The command of this worker: its arguments, or the command file that replaces them.
struct WorkerOptions : WorkerCommand {
    XListElementValue Arguments;
    bool FromCommandFile = false;   // a parent process then reads the standard output

    bool FromStandardInput = false;
    XStr ChosenSource;   // the source as the user named it: Source, or a symbolic link to it
    DSPChain Effects;
    uint32_t BatchId = 0;
    clsBatchConversion OwnBatch;   // started when this one file is a batch of its own

    // Every option that is not the worker's own.
    XStr EncoderOptions() const;
    // Creates a file for decoded audio, or for an output that can't be written beside its destination. It
    // lies in the folder that the options name, else in a temporary folder that is not in memory. Returns its
    // path, or an empty text after an error.
    XStr CreateTemporaryFile(const wchar_t *prefix, const STNStdReport &report, const XStr &extension = {},
                             int mode = 0600) const;
};

// Reads the arguments, or the command file that they name. If that file can't be read, only the debug log has
// the reason; the parent process reports the exit status.
bool ReadArguments(int argc, const char *const *argv, WorkerOptions &options, const STNStdReport &report);
// Reads a command file: UTF-32 in the machine's byte order, or UTF-8.
bool ReadQxCommandFile(const XStr &path, bool utf8, XListElementValue &arguments, const STNStdReport &report);
// Interprets the arguments and reports what is missing. Requests the usage text through showUsage.
bool ParseCommandLine(WorkerOptions &options, const STNStdReport &report, bool &showUsage);
