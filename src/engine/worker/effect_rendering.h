#pragma once

#include "engine/module_lookup.h"
#include "engine/worker/report_channel.h"
#include "engine/worker/run_control.h"
#include "engine/worker/worker_options.h"

#include <functional>
#include <memory>
#include <vector>

// An effect of the running conversion.
struct EffectSlot {
    ChainEffect Effect;
    clQxDSP Module;
    bool Live = false;
    bool InLoop = true;   // false once it has processed the rendered file
};
using EffectSlots = std::vector<std::unique_ptr<EffectSlot>>;

// Runs effects that need the whole audio at once: the source is decoded into a file of bare samples, and each
// effect of the chain in turn processes this file, the live ones too.
class EffectRendering
{
public:
    using BlockReader = std::function<bool(STQxAudioBlock &)>;

    EffectRendering(const WorkerOptions &options, const RunControl &control, ReportChannel &channel,
                    STQxEncoderFluid &fluid)
        : options_(options), control_(control), channel_(channel), fluid_(fluid)
    {
    }

    // Writes the result to the file, and its format to the fluid's Info. False after an error, or when the
    // run was ended.
    bool Render(const BlockReader &readBlock, const EffectSlots &effects, const XStr &path);

private:
    bool RenderSource(const BlockReader &readBlock, const XStr &path);
    bool PassBlocks(EffectSlot &slot, const XStr &path);
    bool PassWhole(EffectSlot &slot, const XStr &path);
    void UpdateLength(const XStr &path);
    bool Fail(std::wstring_view message) const;

    const WorkerOptions &options_;
    const RunControl &control_;
    ReportChannel &channel_;
    STQxEncoderFluid &fluid_;
};
