#pragma once

#include "conversion/batches.h"
#include "conversion/process.h"
#include "core/debug_log.h"
#include "core/threads/abort.h"
#include "platform/mount_numbers.h"
#include "platform/volumes.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

constexpr const wchar_t *LostGainMessage =
    L"The new file lacks the ReplayGain that the old one had. The task [ReplayGain] adds it again.";

// Runs a whole conversion request: converts several files in parallel, each in its own worker process, then
// runs further passes over the outputs, and finishes the batches. Windows only display the progress.
class ConversionRun
{
public:
    // One of the parallel places of the run, each with a worker of its own.
    struct Slot {
        static constexpr size_t Idle = SIZE_MAX;
        size_t Entry = Idle;
        int PercentDone = 0;
        int64_t LengthMs = 0;
        XStr Status = L"Idle.";
    };
    enum class Stage { Converting, Finishing, Done, Cancelled };
    struct Progress {
        Stage CurrentStage = Stage::Converting;
        size_t Pass = 0;         // 0: converts the sources; later passes measure or verify the outputs
        XStrList EncoderNames;   // of this pass
        bool AddsReplayGainAtEnd = false;
        bool VerifiesAtEnd = false;
        bool DeletesSourcesAtEnd = false;
        bool MovesFilesAtEnd = false;   // that are beside the sources, such as pictures
        // Gains, pictures or playlists are still missing, which a repeated run can add.
        bool CanBeCompletedLater = false;
        size_t SongsInOtherFormats = 0;   // that were converted, and are also there in another format
        int64_t WrittenAtEnd = 0;         // flags of BatchOutput
        size_t Files = 0;                 // of this pass
        size_t Copies = 0;                // those of the files that are copied unchanged
        bool WritesFiles = true;          // otherwise this pass only reads or tags the files
        size_t FilesDone = 0;
        size_t FilesConverted = 0;   // those of them that succeeded
        double Ratio = 0;            // of all passes; the first is weighted by the lengths of the sources
        int64_t LengthDoneMs = 0;    // of audio
        std::vector<Slot> Slots;
    };
    // The messages about one file, or about the end of a batch.
    struct Log {
        QXConvertSource Source;   // has no paths if the messages are about a batch
        XStr Destination;
        XStr EncoderName;
        XStrList Errors;
        XStrList Infos;
        XStrList Damage;                // why some of the source may be missing in the output
        bool LacksDisk = false;         // it failed while the disk of the source or the output was missing
        bool IsSourceKept = false;      // although the user wanted it deleted
        bool HasLostContents = false;   // the output lacks something that the source has, and Infos say what
        bool IsAboutPlan = false;       // the messages were known before the run
        bool StoppedOthers = false;     // for the same reason, other files were not converted
    };

    // Starts at once. If slots is 0, there is one for each processor. onChange is
    // called on the threads of the run, so it must not wait for them.
    explicit ConversionRun(QXConversionSpec spec, size_t slots = 0, std::function<void()> onChange = {});
    ~ConversionRun();   // cancels what still runs
    ConversionRun(const ConversionRun &) = delete;
    ConversionRun &operator=(const ConversionRun &) = delete;

    Progress GetProgress() const;
    // In the order of the entries, pass by pass, but first those whose errors stopped others.
    std::vector<Log> GetLogs() const;
    std::vector<QXFinishedSource> GetSources() const;
    XStrList GetDestinations() const;   // of all entries, as planned
    bool LeavesOldFiles() const;        // that were to be replaced, but whose sources are not converted
    // The files that were not converted, in the order of the entries. Those that had not been started when
    // the run was cancelled, or a disk was full, have no messages, so these logs are without any.
    std::vector<Log> GetUnconverted() const;
    void SetPause(bool pause);
    void SetSlotCount(size_t count);   // at most the number at the start; running conversions continue
    void Cancel();                     // does not wait
    bool Wait();   // true if all succeeded. Throws user_abort if the calling thread is aborted

private:
    struct Pass;
    class Reporter;
    // A disk that outputs are written to.
    struct Disk {
        // The logs of the running conversions, and whether the disk got full during them.
        std::map<size_t, bool> Writers;
        double SourceSize = 0, OutputSize = 0;   // of the conversions that have succeeded
        // The last source whose output didn't fit, although no other conversion took space during it.
        bool WasShared = false;
        double RefusedSize = 0, RefusedSpace = 0;
        std::optional<size_t> Log;   // says that the disk is full
        size_t LeftOut = 0;          // other files that were not converted for this reason

        bool HasSpaceFor(double sourceSize, double space) const;
    };

    void WriteDebugLine(const XStr &line);
    void RunScheduler();
    void RunAllPasses();
    bool LacksDisk(const QXConversionEntry &entry) const;
    bool HasLostSource(const QXConversionEntry &entry) const;      // it was deleted or moved
    bool HasDeletedSource(const QXConversionEntry &entry) const;   // by an effect
    void RunPass(Pass &pass);
    void ReportUnmeasuredFiles(const std::vector<QXConversionEntry> &entries);
    void RunSlot(Pass &pass, size_t slot);
    std::set<size_t>::iterator FindEntryFor(const Pass &pass, size_t slot) const;
    std::optional<size_t> StartNextEntry(Pass &pass, size_t slot);
    bool Convert(Pass &pass, size_t slot, size_t index);
    bool WaitForSpace(const QXConversionEntry &entry, const std::string &mountPoint, size_t log);
    void EndWriting(const QXConversionEntry &entry, const std::string &mountPoint, size_t log, bool converted,
                    bool hasWriteError);
    void ReportLeftOutFiles();
    void FinishEntry(Pass &pass, size_t slot, size_t index, bool converted);
    void ReportRemovedDisks();
    void SyncOutputs();
    void DeleteFormerFiles();
    void PredateOutdatedOutputs() const;
    void ReportFailure(QXConversionEntry &entry, const XStr &path, XStrList errors);
    void ReportUnfinishedFiles(const std::vector<STFileError> &fileErrors, XStrList &otherErrors);
    bool FinishBatches(ZKTBatch &batch);   // returns false if that is left to a repeated run
    template <class Function>
    void UpdateState(Function change);
    bool IsCancelled() const;

    QXConversionSpec spec_;
    const std::vector<double> weights_;   // of the entries, in the total progress
    const std::function<void()> onChange_;
    ZKTProcessEvents events_;
    KL::waitable done_;
    KL::aborter abort_;   // interrupts the scheduler while it reads files
    XDebugLogFile debugLog_;
    const MountedVolumes volumes_;
    const MountNumbers mountNumbers_;

    // Guards the members below and those of the running Pass. The results in an entry are written by the
    // thread that converts it.
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    Progress progress_;
    // Contains only logs with messages. The keys follow the order of the passes and their entries.
    std::map<size_t, Log> logs_;
    size_t nextLog_ = 0;
    std::set<XStr> searchedForCovers_;    // folders, and the covers that were found
    std::set<size_t> unconverted_;        // entries of the first pass
    std::map<std::string, Disk> disks_;   // by mount point
    size_t slotCount_;
    bool paused_ = false;
    bool cancelled_ = false;
    double weightTotal_ = 0;
    double weightDone_ = 0;
    size_t furtherPasses_ = 0;

    std::thread scheduler_;
};

// Runs the further passes that a batch needs over its outputs, for callers that run the worker processes
// themselves. Returns the outputs as sources, with their errors. Messages about other files are added to
// infos.
std::vector<STPassDSPListFiles> RunSecondPass(const clsBatchConversion &batch,
                                              const std::vector<STPassDSPListFiles> &files, size_t slots,
                                              XStrList &infos);
