#pragma once

#include "conversion/batches.h"
#include "conversion/process.h"
#include "core/debug_log.h"
#include "core/threads/abort.h"
#include "platform/volumes.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

// Converts everything that a request lists: several files at once, each in a worker of its own, then
// the passes over the outputs, then the end of the batches. Windows only show it.
class ConversionRun
{
public:
    // What one of the encoders that work side by side is doing.
    struct Encoder {
        static constexpr size_t Idle = SIZE_MAX;
        size_t Entry = Idle;
        int PercentDone = 0;
        int64_t LengthMs = 0;
        XStr Status = L"Idle.";
    };
    enum class Stage { Converting, Finishing, Done, Cancelled };
    struct Progress {
        Stage At = Stage::Converting;
        size_t Pass = 0;         // 0 converts the sources; the further ones measure or verify the outputs
        XStrList EncoderNames;   // of this pass
        size_t Files = 0;        // likewise
        size_t FilesDone = 0;
        double Ratio = 0;           // of the whole work, by the sizes of the sources or else by their number
        int64_t LengthDoneMs = 0;   // of audio
        std::vector<Encoder> Encoders;
    };
    // What there is to say about a file, or in the end about the whole batch.
    struct Log {
        QXConvertSource Source;   // without paths for the batch
        XStr Destination;
        XStr EncoderName;
        XStrList Errors;
        XStrList Infos;
    };

    // Begins at once, with an encoder for each processor unless a number is given. Changes are told on the
    // threads of the run, which must not be waited for there.
    explicit ConversionRun(QXConversionSpec spec, size_t encoders = 0, std::function<void()> onChange = {});
    ~ConversionRun();   // cancels what still runs
    ConversionRun(const ConversionRun &) = delete;
    ConversionRun &operator=(const ConversionRun &) = delete;

    Progress GetProgress() const;
    std::vector<Log> GetLogs() const;   // in the order of the entries, pass by pass
    void SetPause(bool pause);
    void SetEncoderCount(size_t count);   // up to the number at the start; what is being converted goes on
    void Cancel();                        // does not wait
    bool Wait();   // true when everything went well. An abort of the thread ends the wait

private:
    struct Pass;
    class Reporter;

    void RunScheduler();
    void RunAllPasses();
    void RunPass(Pass &pass);
    void RunEncoder(Pass &pass, size_t encoder);
    std::optional<size_t> TakeEntry(Pass &pass, size_t encoder);
    bool Convert(Pass &pass, size_t encoder, size_t index);
    void FinishEntry(Pass &pass, size_t encoder, size_t index, bool converted);
    void SyncOutputs();
    void FinishBatches(ZKTBatch &batch);
    template <class Function>
    void Change(Function change);
    bool IsCancelled() const;

    QXConversionSpec spec_;
    const std::function<void()> onChange_;
    ZKTProcessEvents events_;
    KL::waitable done_;
    XDebugLogFile debugLog_;
    const MountedVolumes volumes_;

    mutable std::mutex mutex_;   // guards what follows, and what the entries say of their conversion
    std::condition_variable changed_;
    Progress progress_;
    // Those that say something. Each entry of each pass has a number, and so has the end of each pass.
    std::map<size_t, Log> logs_;
    size_t nextLog_ = 0;
    size_t encoderCount_;
    bool paused_ = false;
    bool cancelled_ = false;
    double weightTotal_ = 0;
    double weightDone_ = 0;

    std::thread scheduler_;
};

// Puts the outputs of a batch through the passes that it wants, for those who ran its workers themselves.
// Gives them back as sources, with what went wrong.
std::vector<STPassDSPListFiles> RunSecondPass(const clsBatchConversion &batch,
                                              const std::vector<STPassDSPListFiles> &files, size_t encoders);
