#pragma once

#include "conversion/convert_source.h"
#include "core/files/placement.h"
#include "core/process/process_events.h"

// For encoders that write no file. Workers want one all the same, and name it in their status.
constexpr const wchar_t *NoOutputPath = L"/tmp/no-output-file-specified.ignore";
// False for what stands in the place of a path when an encoder writes no file, or names its files itself.
bool WritesFile(const XStr &destination);

// What a worker tells while it converts a file. Called on the thread that waits for the worker.
class ZKTStatusCallback
{
public:
    virtual ~ZKTStatusCallback() = default;
    virtual void onLengthMS(int64_t) {}
    virtual void onPercentDone(int) {}
    virtual void onAction(const XStr &) {}
    virtual void onInfoLine(const XStr &) {}
    virtual void onErrorLine(const XStr &) {}
    virtual void onDebug(const XStr &) {}
    virtual void onFlawedSource() {}         // the output may lack something that the source has
    virtual void onOutput(const XStr &) {}   // each file that a conversion without errors has made
};

struct ZKTProcessArg {
    QXConvertSource srcFrom;
    XFileName urlTo;                            // empty: the encoder writes no file
    XStr args;                                  // the batch's part of the command
    const ZKTProcessEvents *events = nullptr;   // that pause and end the whole run
    int input = -1;                             // the worker's standard input, for the source "-"
    ReplaceableFiles replaceable = {};          // what the outputs may take the place of
};

struct ZKTProcess {
    // Converts one file in a worker and waits for it. True when its output is complete; otherwise there was
    // an error line, or the run was ended. What a worker that crashed leaves behind is removed.
    static bool convertWithArg(const ZKTProcessArg &arg, ZKTStatusCallback &callback);
};
