#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "engine/effect_chain.h"

#include <optional>

// A file of a batch, as the effects that work on whole batches see it. "-" stands for no file.
struct STPassDSPListFiles {
    XStr in = L"-";
    XStr outtmp;
    XStr out = L"-";
    bool conversionhaderrors = false;
    bool sourceIsDone = false;   // nothing needs the source any more: every output of it is as it should be
    XStrList errors;
};

// The element of that list that tells what the files of the batch's end may replace.
constexpr std::wstring_view BatchReplaceableElement = L"replaceable";

// A further run over the outputs of a batch.
struct STBatchPass {
    XStr ConvertTo;
    XStr EncoderArgs;
};
// What outputs can be put through, in this order: their loudness is measured, then they are verified.
enum class BatchPass { Measure, Verify };
constexpr BatchPass BatchPasses[] = {BatchPass::Measure, BatchPass::Verify};

// Where the modules of all workers of a batch share their files; ends with "/".
XStr GetBatchFolder(uint32_t batchId);

// The conversions of one encoder that belong together. They share an id, by which their workers find the
// folder of the batch.
class clsBatchConversion
{
public:
    XStr ConvertTo;
    XStr EncoderArgs;
    XStr DSPEffects;
    uint32_t BatchID = 0;   // 0 as long as there is no folder

    // What a single worker can't do leaves the chain and is done in passes: measuring the loudness of lossy
    // outputs, verifying outputs. Sources are then deleted in the end.
    bool BatchLevel = false;
    bool KeepsSources = false;      // until the end in any case: more than one output depends on them
    ReplaceableFiles Replaceable;   // for what effects write at the end

    clsBatchConversion() = default;
    ~clsBatchConversion() { RemoveFolder(); }
    clsBatchConversion(const clsBatchConversion &) = delete;
    clsBatchConversion &operator=(const clsBatchConversion &) = delete;

    // False with errno when there can be no folder; the batch works without one as far as its modules do.
    bool Begin(const XStr &chain, const XStr &convertTo, const XStr &encoderArgs);
    XStr PrepareDSPChain(const XStr &chain, const XStr &convertTo, const XStr &encoderArgs);
    XStr CommandLine() const;   // what every worker of the batch is told
    // That run over the outputs, when one is wanted. It makes a batch of its own.
    std::optional<STBatchPass> GetPass(BatchPass pass) const;
    // Hands the files to every effect of the chain, once all passes are done.
    void End(const std::vector<STPassDSPListFiles> &files, const STNStdReport &report,
             const XStr &quitEvent = {});

private:
    bool CreateFolder();
    void RemoveFolder();
    void DeleteSources(const std::vector<STPassDSPListFiles> &files, const STNStdReport &report) const;

    XStr folder_;
    // The work of effects that left the chain.
    std::optional<STBatchPass> measuring_;
    std::optional<STBatchPass> verifying_;
    DSPChain deletingSources_;
};
