#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "engine/effect_chain.h"

#include <map>
#include <optional>

// A source of a batch and its output, for effects that process whole batches. "-" means that there is no
// file.
struct STPassDSPListFiles {
    XStr in = L"-";
    XStr outtmp;   // where the worker wrote the output, if it was moved to out afterwards
    XStr out = L"-";
    XStr planned;   // the path that was chosen before the run for the image of a CD
    bool conversionhaderrors = false;
    bool isFromEarlierRun = false;   // the source was skipped, since this output existed
    bool isOfRepeatedRun = false;    // it was written by the run that this one repeats for other sources
    bool mayBeTagged = false;   // in the ripper: it is from an earlier run, and gets the gain of its album
    XStrList errors;
};

// A source of a batch that was converted, for "Delete Source File".
struct FinishedSource {
    XStr Path;
    XStrList Outputs;
    XStr WhyKept;   // empty: the outputs hold all of it, so it may be deleted
};

// Property::BatchEndConversion passes the files of a batch as a tag blob. This element of it lists the
// existing files that the effects may replace.
constexpr std::wstring_view BatchReplaceableElement = L"replaceable";

// The argument of Property::MovedFiles. When all batches of the run have ended, the originals are deleted.
struct STMovedFiles {
    std::map<XStr, XStr> Copies;   // by original
    FileStates Needed;             // originals that have to stay, since an output lacks them
};

// A further pass over the outputs of a batch.
struct STBatchPass {
    XStr ConvertTo;   // the task that makes the pass; tasks are loaded like encoders
    XStr EncoderArgs;
    bool MeasuresAlbums = false;   // also needs the existing files of the albums
};
// The possible passes in their order.
enum class PassKind { Measure, Verify };
constexpr PassKind PassKinds[] = {PassKind::Measure, PassKind::Verify};

// The folder in which the workers of a batch share files; ends with "/".
XStr GetBatchFolder(uint32_t batchId);

// For the user who stops a batch that adds ReplayGain at its end.
constexpr const wchar_t *MissingReplayGainMessage = L"The finished files may lack ReplayGain, since it is "
                                                    L"measured at the end. Convert them with [ReplayGain] "
                                                    L"to add it.";

// The conversions of one run that use the same encoder. Their workers find the folder of the batch by its id.
class clsBatchConversion
{
public:
    XStr ConvertTo;   // the name of the encoder
    XStr EncoderArgs;
    XStr DSPEffects;
    uint32_t BatchID = 0;   // 0 while there is no folder

    // Whether the batch runs further passes over its outputs. Effects that have to decode them are then taken
    // out of the chain and become a pass: measuring the loudness of lossy outputs, and verifying outputs. If
    // outputs are verified, sources are deleted only afterwards.
    bool BatchLevel = false;
    // Deletes sources only at the end, since several outputs are made from them. Otherwise the workers delete
    // them as soon as possible, and the batch those that are left.
    bool DeletesSourcesAtEnd = false;
    bool HasCopies = false;         // some outputs are copies, whose loudness no worker measures
    bool HasEarlierFiles = false;   // existing files may belong to the same albums
    ReplaceableFiles Replaceable;   // existing files that effects may replace at the end
    std::vector<FinishedSource> FinishedSources;   // set before DeleteSources
    STMovedFiles *MovedFiles = nullptr;            // of all batches of the run, or null
    bool IsCancelled = false;                      // set before End: no further sources are deleted
    int64_t Written = 0;                           // set by End: flags of BatchOutput

    clsBatchConversion() = default;
    ~clsBatchConversion() { RemoveFolder(); }
    clsBatchConversion(const clsBatchConversion &) = delete;
    clsBatchConversion &operator=(const clsBatchConversion &) = delete;

    // Returns false with errno if the folder can't be created. Files can still be converted, and End reports
    // the error if there are effects.
    bool Begin(const XStr &chain, const XStr &convertTo, const XStr &encoderArgs);
    // Returns the chain for the workers: without the effects that the batch runs itself, and with the effect
    // that the encoder requires. The removed effects are stored for GetPass and End. Begin calls this
    // function itself and sets DSPEffects. Call it only if the files of a batch have chains of their own.
    XStr PrepareDSPChain(const XStr &chain, const XStr &convertTo, const XStr &encoderArgs);
    XStr CommandLine() const;   // the part of the workers' command that all share
    bool DeletesSources() const { return !deletingSources_.empty(); }
    // The given pass, if it is needed. It runs as a batch of its own.
    std::optional<STBatchPass> GetPass(PassKind kind) const;
    // Whether the outputs get ReplayGain, or that of their albums, only in a further pass or in End.
    bool AddsReplayGainAtEnd() const;
    // Passes the files to all effects of the chain, and removes the folder of the batch, so that BatchID is
    // 0. Called after the last pass.
    void End(const std::vector<STPassDSPListFiles> &files, const STNStdReport &report,
             const XStr &quitEvent = {}, const XStr &pauseEvent = {});
    // Deletes sources if that was left to the end. Called after End of all batches of the run.
    void DeleteSources(const STNStdReport &report) const;

private:
    bool CreateFolder();
    void RemoveFolder();

    XStr folder_;
    int folderError_ = 0;
    // The effects that were taken out of the chain.
    std::optional<STBatchPass> measuring_;
    std::optional<STBatchPass> verifying_;
    DSPChain deletingSources_;
};
