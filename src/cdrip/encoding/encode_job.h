#pragma once

#include "cdrip/encoding/blocks.h"
#include "cdrip/rip_context.h"
#include "conversion/process.h"
#include "core/threads/pipe_pair.h"
#include "core/threads/threads.h"

// Encodes one output of one track in a worker process, while the track is being read. Its public functions
// are called on the rip thread.
class clCPUEncoder : private ZKTStatusCallback
{
public:
    // Starts encoding. If that fails, the job is finished at once, without success but with an error line.
    clCPUEncoder(const RipContext &rip, size_t queueIndex, size_t outputIndex, uint32_t batchId);
    ~clCPUEncoder() override;   // stops the job, and adds its messages to the status log

    void PushBlock(RipBlockPointer block) { queue_.Push(std::move(block)); }
    // Called when the whole track has been pushed and its results are in its metadata.
    void EndInput() { queue_.End(); }
    // Makes the worker report a failure after it has encoded all audio, so that the file is discarded.
    void SetErrorAfterConversion() { failEvent_.Set(); }
    void Stop() { events_.setBEvtQuit(true); }
    void KeepEarlierFile();   // instead of the new one; call this before EndInput

    int PercentDone() const { return percentDone_; }
    bool IsFinished() const { return thread_.IsFinished(); }
    void WaitUntilFinished() const { thread_.WaitFinished(WaitForever); }
    bool HasSucceeded() const { return succeeded_; }
    bool KeepsEarlierFile() const { return output_.KeepsEarlierFile; }

private:
    void EncodeThread();
    bool RunWorker(const XStr &arguments);
    bool SendAudio(XPipePair &pipe, const XEvent &workerEnded);
    XStr MakeArguments(const XStr &tagFile) const;
    bool TagResultsIntoFile();
    XStr WithFinalName(XStr line) const;
    void AddError(const XStr &line);   // does not make the job fail
    void AddInformation(const XStr &line);
    bool Fail(const XStr &line);
    const XStr &WrittenFile() const;

    void onPercentDone(int percent) override;
    void onInfoLine(const XStr &line) override;
    void onErrorLine(const XStr &line) override;
    void onOutput(const XStr &path) override;
    void onDebug(const XStr &line) override { rip_.Debug(line); }

    const RipContext &rip_;
    const size_t queueIndex_;
    const size_t outputIndex_;
    const uint32_t batchId_;
    const STCDTrack &track_;
    STTrackEncoder &output_;
    const NTag metadata_ = track_.MetaData.Get();   // a copy without the results of this rip

    EncodeBlockQueue queue_;
    ZKTProcessEvents events_;
    NamedEvent failEvent_ = NamedEvent(L"qxevt-afterconvseterror-");
    std::atomic<int> percentDone_ = 0;
    std::atomic<bool> succeeded_ = false;

    std::mutex mutex_;   // guards the two lists
    XStrList errors_;
    XStrList information_;

    XThread thread_;
};
