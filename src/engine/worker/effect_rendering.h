#pragma once

#include "engine/module_lookup.h"
#include "engine/worker/report_channel.h"
#include "engine/worker/run_control.h"
#include "engine/worker/worker_options.h"

#include <functional>
#include <memory>
#include <vector>

// An effect of the running conversion.
struct RunningEffect : ChainEffect {
    explicit RunningEffect(const ChainEffect &effect) : ChainEffect(effect) {}

    clQxDSP Module;
    bool IsLive = false;
    bool GetsBlocks = true;   // false once it has processed the rendered file
};
using RunningEffects = std::vector<std::unique_ptr<RunningEffect>>;

// Runs effects that need the whole audio at once: the source is decoded into a file of bare samples, and each
// effect of the chain in turn processes this file, the live ones too.
class EffectRendering
{
public:
    using BlockReader = std::function<bool(STQxAudioBlock &)>;

    EffectRendering(const WorkerOptions &options, const RunControl &control, ReportChannel &channel,
                    STQxEncoderFluid &conversion, std::function<void(int64_t percent)> showPercent)
        : options_(options), control_(control), channel_(channel), conversion_(conversion),
          showPercent_(std::move(showPercent))
    {
    }

    // Writes the result to the file, and its format to the conversion's Info. Returns false after an error.
    // If the user cancels, it may return true with an incomplete file.
    bool Render(const BlockReader &readBlock, const RunningEffects &effects, const XStr &path);
    int64_t SourceLengthMs() const { return sourceLengthMs_; }   // exact; known after Render

private:
    bool RenderSource(const BlockReader &readBlock, const XStr &path);
    bool PassBlocks(RunningEffect &effect, const XStr &path);
    bool PassAll(RunningEffect &effect, const XStr &path);
    void UpdateLength(const XStr &path);
    void ShowProgress(int64_t done, int64_t total);   // of the step
    bool Fail(std::wstring_view message) const;

    const WorkerOptions &options_;
    const RunControl &control_;
    ReportChannel &channel_;
    STQxEncoderFluid &conversion_;
    std::function<void(int64_t percent)> showPercent_;
    int64_t sourceLengthMs_ = 0;
    int64_t step_ = 0;   // 0 is decoding, and each effect is a further one
    int64_t numSteps_ = 1;
};
