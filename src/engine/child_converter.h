#pragma once

#include "audio/wave_format.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/process/helper_program.h"
#include "core/process/named_event.h"
#include "core/report.h"
#include "tags/tag.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

struct ChildConversion {
    XStr Codec;
    XStr Options;
    XStr Output;
    NTag Tags;
    XWaveFormat Format;   // of the audio that it will get
    int64_t LengthMs = 0;
    uint32_t BatchId = 0;
    XStr QuitEvent;   // of the run, as the module was told
    ReplaceableFiles Replaceable;
    bool TakesFreeName = false;   // where the output's name is taken, it gets the next free one
};

// A worker that encodes audio which another worker has decoded. What it reports goes on under the name of its
// codec; the file appears only when everything went well.
class clChildConverter
{
public:
    ~clChildConverter() { Stop(); }

    bool Start(const ChildConversion &conversion, const STNStdReport &report);
    bool WriteAudio(const void *bytes, size_t count);       // waits for a slow child
    bool Finish();                                          // the audio is complete
    void Stop();                                            // it won't be: nothing is left of the file
    const XStr &GetOutput() const { return outputPath_; }   // where the finished file lies

private:
    XStr MakeCommand(const ChildConversion &conversion);
    void PassOnLines();
    bool Fail(const XStr &message);

    XStr codec_;
    XStr outputPath_;
    STNStdReport report_;
    XTempFile commandFile_;
    XTempFile tagFile_;
    NamedEvent incomplete_;   // set when the child did not get all audio
    HelperProgram program_;
    std::string output_;   // the beginning of a line
    bool running_ = false;
    bool failed_ = false;
};

// The same with a thread that feeds the child, so that several children work on the same audio at once.
class clChildConverterQueued
{
public:
    ~clChildConverterQueued() { Stop(); }

    bool Start(const ChildConversion &conversion, const STNStdReport &report);
    bool WriteAudio(const void *bytes, size_t count);   // waits while much is queued
    bool Finish();
    void Stop();
    const XStr &GetOutput() const { return child_.GetOutput(); }

private:
    void Feed();
    void EndFeeding(bool dropRest);

    clChildConverter child_;
    std::thread feeder_;
    std::mutex mutex_;   // guards what follows
    std::condition_variable changed_;
    std::deque<XMem> queue_;
    bool ended_ = false;
    bool failed_ = false;
};
