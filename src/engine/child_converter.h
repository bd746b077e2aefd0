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
    XStr Encoder;
    XStr Options;
    XStr Output;
    NTag Tags;
    XWaveFormat Format;   // of the audio sent to the child
    int64_t LengthMs = 0;
    uint32_t BatchId = 0;
    XStr QuitEvent;    // the name that the module got as Property::EventQuit
    XStr PauseEvent;   // likewise, as Property::EventPause
    ReplaceableFiles Replaceable;
    bool UsesFreeName = false;   // if the output exists, it gets the next free name
};

// Runs a second worker process, which encodes audio that this one has decoded. Its messages are reported with
// the name of its encoder. The output appears only if the whole conversion succeeds.
class clChildConverter
{
public:
    ~clChildConverter() { Stop(); }

    bool Start(const ChildConversion &conversion, const STNStdReport &report);
    bool WriteAudio(const void *bytes, size_t count);       // blocks while the child is busy
    bool Finish();                                          // after the last audio
    void Stop();                                            // discards the output
    const XStr &GetOutput() const { return outputPath_; }   // the path of the finished file
    // After Finish: the flags of the child's encoder that say what the audio has lost, such as
    // Property::HasClipped.
    const XStrList &GetEncoderFlags() const { return encoderFlags_; }

private:
    XStr MakeCommand(const ChildConversion &conversion);
    void ForwardLines();
    bool Fail(const XStr &message);

    XStr encoder_;
    XStr outputPath_;
    XStrList encoderFlags_;
    STNStdReport report_;
    XTempFile commandFile_;
    XTempFile tagFile_;
    NamedEvent failEvent_;   // set if the child did not get all audio
    HelperProgram program_;
    std::string output_;   // an incomplete line
    bool running_ = false;
    bool failed_ = false;
};

// The same with a queue and a thread, so that several children can encode the same audio at once.
class clChildConverterQueued
{
public:
    ~clChildConverterQueued() { Stop(); }

    bool Start(const ChildConversion &conversion, const STNStdReport &report);
    bool WriteAudio(const void *bytes, size_t count);   // blocks while the queue is full
    bool Finish();
    void Stop();
    const XStr &GetOutput() const { return child_.GetOutput(); }
    const XStrList &GetEncoderFlags() const { return child_.GetEncoderFlags(); }

private:
    void Feed();
    void EndFeeding(bool discardQueue);

    clChildConverter child_;
    std::thread feeder_;
    std::mutex mutex_;   // guards the members below
    std::condition_variable changed_;
    std::deque<XMem> queue_;
    bool ended_ = false;
    bool failed_ = false;
};
