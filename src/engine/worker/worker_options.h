#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "core/text/options.h"
#include "engine/batch.h"

// What a worker is told to do: its arguments, or the command file that replaces them.
struct WorkerOptions {
    XListElementValue Arguments;
    bool FromCommandFile = false;   // a parent listens on standard output

    XStr Encoder;
    XStr Source;
    bool FromStandardInput = false;
    XStr Destination;
    ReplaceableFiles Replaceable;   // what the outputs may take the place of
    bool TakesFreeName =
        false;          // the program chose the destination: where it is taken, another name will do
    XStr TagLoadName;   // its extension chooses the decoder that writes the tags
    DSPChain Effects;
    XStr QuitEvent;
    uint32_t BatchId = 0;
    clsBatchConversion OwnBatch;   // begun when this one file is a batch of its own
    XStr TemporaryFolder;          // ends with "/" when there is one
    bool WriteTags = true;
    bool Silent = false;

    // What the encoder gets: every option that is not the worker's own.
    XStr EncoderOptions() const;
};

// Takes the arguments, or the command file that they name. Reports to the debug log only.
bool ReadArguments(int argc, const char *const *argv, WorkerOptions &options, const STNStdReport &report);
// Reads a command file: UTF-32 in the machine's byte order, or UTF-8.
bool ReadQxCommandFile(const XStr &path, bool utf8, XListElementValue &arguments, const STNStdReport &report);
// Understands the arguments and says what is missing. Asks for the usage text through showUsage.
bool ParseCommandLine(WorkerOptions &options, const STNStdReport &report, bool &showUsage);
