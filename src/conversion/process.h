#pragma once

#include "conversion/convert_source.h"
#include "core/files/placement.h"
#include "core/process/process_events.h"

// The destination for encoders that write no file: workers need one in any case, and report its name.
constexpr const wchar_t *NoOutputPath = L"/tmp/no-output-file-specified.ignore";

// Receives what a worker process reports during a conversion. Called on the thread that waits for the worker.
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
    virtual void onDamagedSource(const XStr &) {}   // why some of it may be missing in the output
    virtual void onKeptSource() {}                  // it should have been deleted, but was kept
    virtual void onIncompleteOutput() {}            // the output may lack something that the source has
    virtual void onLostContents() {}                // the user should know that it does
    virtual void onFolderCover(const XStr &) {}     // where a picture would be the song's only cover
    virtual void onWriteError() {}                  // the disk may have been full meanwhile
    virtual void onOutput(const XStr &) {}          // each file that a successful conversion has written
};

struct ZKTProcessArg {
    QXConvertSource srcFrom;
    XFileName urlTo;                            // empty: the encoder writes no file
    XStr args;                                  // options of the batch
    const ZKTProcessEvents *events = nullptr;   // pause and end the whole run
    int input = -1;                             // the worker's standard input, for the source "-"
    ReplaceableFiles replaceable = {};          // existing files that the outputs may replace
    XStr mountPoint = {};                       // of the destination's volume
    bool copiesSource = false;                  // copies the source unchanged instead of converting it
    bool onlyMeasuresSource = false;            // does not change the source in a pass that writes tags
    XStr albumFolder = {};                      // in such a pass, as in QXConversionEntry
};

struct ZKTProcess {
    // Converts one file in a worker process and waits for it. Returns true if the output is complete.
    // Otherwise an error line was reported, or the run was cancelled. Temporary files of a crashed worker are
    // removed.
    static bool convertWithArg(const ZKTProcessArg &arg, ZKTStatusCallback &callback);
};
