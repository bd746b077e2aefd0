#pragma once

#include "cdrip/encoding/blocks.h"
#include "cdrip/rip_context.h"
#include "conversion/process.h"
#include "core/threads/threads.h"

// Encodes one output of one track in a worker process, while the track is being read. Its functions are for
// the rip thread.
class clCPUEncoder : private ZKTStatusCallback
{
public:
    // Starts at once. A job that can't has failed, with a line that says why.
    clCPUEncoder(const RipContext &rip, size_t queueIndex, size_t encoderIndex, uint32_t batchId);
    ~clCPUEncoder() override;   // stops it, and adds its lines to the rip's status log

    void PushBlock(RipBlockPointer block) { queue_.Push(std::move(block)); }
    void EndInput() { queue_.End(); }   // the track is complete, and its results are in its metadata
    // The worker gets all the audio, but takes its conversion for failed.
    void SetErrorAfterConversion() { failAfterwards_.Set(); }
    void Stop() { events_.setBEvtQuit(true); }

    void AddError(const XStr &line);   // neither of these changes the outcome
    void AddInformation(const XStr &line);
    void SetResult(const RipResult &result);   // classifies the information

    int PercentDone() const { return percentDone_; }
    bool IsFinished() const { return thread_.IsFinished(); }
    bool HasSucceeded() const { return succeeded_; }

private:
    void EncodeThread();
    bool RunWorker(const XStr &arguments);
    bool Feed(int pipe, const XEvent &workerEnded);
    XStr MakeArguments(const XStr &tagFile) const;
    bool TagResultsIntoFile();
    bool Fail(const XStr &line);
    const XStr &WrittenFile() const;

    void onPercentDone(int percent) override;
    void onInfoLine(const XStr &line) override { AddInformation(line); }
    void onErrorLine(const XStr &line) override;
    void onDebug(const XStr &line) override { rip_.Debug(line); }

    const RipContext &rip_;
    const size_t queueIndex_;
    const size_t encoderIndex_;
    const uint32_t batchId_;
    const STCDTrack &track_;
    STTrackEncoder &output_;
    const NTag metadata_ = track_.MetaData.Get();   // before the rip adds its results

    EncodeBlockQueue queue_;
    ZKTProcessEvents events_;
    XEvent failAfterwards_;
    XTempFileNoCreate failAfterwardsFifo_;
    XStr failAfterwardsName_;
    std::atomic<int> percentDone_ = 0;
    std::atomic<bool> succeeded_ = false;

    std::mutex mutex_;   // guards the two lists
    XStrList errors_;
    XStrList information_;
    STErrorInfo::Kinds informationKind_ = STErrorInfo::Plain;   // the rip thread's

    XThread thread_;
};
