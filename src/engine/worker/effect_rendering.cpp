/*
 * Turns the source into one temporary file of bare samples and lets the effects work on it one
 * after another. Render runs the steps in order, and each leaves its result under the same path,
 * where the next one finds it. As the file has no header, conversion_.Info is its only description
 * and must match it after every step. Progress of all steps is merged into one percentage by
 * ShowProgress.
 */
#include "engine/worker/effect_rendering.h"

#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/effect_context.h"
#include "engine/worker/rendered_file.h"

#include <algorithm>
#include <utility>

namespace
{

// A block without data is no error, since a source may have nothing to deliver yet.
bool WriteBlock(XFile &file, const STQxAudioBlock &block)
{
    return !block.Length || file.Write(block.Data, block.Length);
}

}   // namespace

bool EffectRendering::Fail(std::wstring_view message) const
{
    StdReportError(message, channel_.Report(), "HandleNonLiveDSPs");
    return false;
}

bool EffectRendering::Render(const BlockReader &readBlock, const RunningEffects &effects, const XStr &path)
{
    channel_.SendStatus(WorkerStatus::Action, L"Rendering For DSPs...");
    numSteps_ = 1 + std::ssize(effects);
    bool rendered = RenderSource(readBlock, path);
    UpdateLength(path);
    // Kept now, because the effects may change the length that Info states.
    sourceLengthMs_ = conversion_.Info->Lengthmsec;
    for (const auto &effect : effects) {
        if (!rendered || control_.ShouldQuit())
            break;
        ++step_;
        channel_.SendStatus(WorkerStatus::Action, L"Running DSP Effect " + effect->Path);
        // A live effect that goes to PassAll keeps GetsBlocks, so it is also begun for the block
        // loop later.
        rendered = effect->IsLive && !effect->Module.Has(Property::StaysInBlockLoop, effect->Options)
                       ? PassBlocks(*effect, path)
                       : PassAll(*effect, path);
        UpdateLength(path);
    }
    return rendered;
}

void EffectRendering::ShowProgress(int64_t done, int64_t total)
{
    const int64_t percent = std::min<int64_t>(done * 100 / std::max<int64_t>(total, 1), 100);
    // In the second of 3 steps, step_ is 1, so 50 % of it gives (100 + 50) / 3 = 50 % of the
    // whole. The limit above matters when a stated length was too short.
    showPercent_((step_ * 100 + percent) / numSteps_);
}

bool EffectRendering::RenderSource(const BlockReader &readBlock, const XStr &path)
{
    XFile file;
    if (!file.Create(path))
        return Fail(FormatOpenFileError(path));
    for (STQxAudioBlock block; !block.Last;) {
        if (!readBlock(block))
            return false;
        ShowProgress(block.PositionMs, conversion_.Info->Lengthmsec);
        if (!WriteBlock(file, block))
            return Fail(L"Error writing to temporary file, disk full?: '" + path + L"' " +
                        GetLastErrorText());
    }
    return file.Close() ||
           Fail(L"Error writing to temporary file, disk full?: '" + path + L"' " + GetLastErrorText());
}

// A live effect processes the rendered file block by block, and then no longer takes part in the block loop.
bool EffectRendering::PassBlocks(RunningEffect &effect, const XStr &path)
{
    // Copied before BeginConversion, which gets the conversion and may change its Info, while the
    // file still has the old format.
    const STQxAudioInfo source = *conversion_.Info;
    effect.GetsBlocks = false;
    if (!effect.Module.BeginConversion(conversion_, effect.Options))
        return false;
    RenderedFile input;
    XFile output;
    // The input is read while the output is written, so the result needs a file of its own until
    // it replaces the input.
    const XTempFileNoCreate result(options_.CreateTemporaryFile(L"DSP", channel_.Report()));
    channel_.SendStatus(WorkerStatus::TemporaryFile, result);
    if (!input.Open(path, XWaveFormat(source)))
        return Fail(L"Error: Reading Temporary Rendered DSP file.");
    if (!output.Create(result))
        return Fail(L"Error: Writing Temporary Rendered DSP file, disk full?.");
    const int64_t size = GetFileSize(path);
    int64_t position = 0;
    for (STQxAudioBlock block; !block.Last;) {
        // Set again for each block, since the effect may have changed the description in the
        // previous round.
        block.Info = source;
        if (!input.ReadBlock(block))
            return Fail(L"Error: Reading Temporary Rendered DSP file.");
        ShowProgress(position += block.Length, size);
        if (!control_.WaitWhilePaused() || !effect.Module.PassAudioBlock(block))
            return false;
        if (!WriteBlock(output, block))
            return Fail(L"Error: Writing Temporary Rendered DSP file, disk full?.");
        // The format that the effect gave its last block is that of the new file, and UpdateLength
        // calculates with it next.
        if (block.Last)
            conversion_.Info->WFXEx = block.Info.WFXEx;
    }
    // Closing comes first, so that a write error found only then leaves the old file in place.
    if (!output.Close() || !RenameFile(result, path))
        return Fail(
            L"Error: Copying Temporary Rendered Live-DSP file, over Temp Non-Live DSP file, disk full?.");
    return true;
}

bool EffectRendering::PassAll(RunningEffect &effect, const XStr &path)
{
    // The captured value survives between calls, so a status is sent only when the percentage
    // changes: 0, 0, 1 sends one.
    ProgressCallback showProgress = [&, shown = 0](int percent) mutable {
        if (std::exchange(shown, percent) != percent)
            channel_.SendStatus(WorkerStatus::Action,
                                XStr::Printf(L"Running DSP Effect %s (%d %%)", effect.Path, percent));
        ShowProgress(percent, 100);
        if (!control_.WaitWhilePaused())
            throw KL::user_abort();
    };
    STModuleValue value;
    // The module gets a pointer to a local object, so it may call it only until this method
    // returns.
    value.Data = &showProgress;
    effect.Module.Set(Property::Progress, value);
    return effect.Module.PassNonLive(path, *conversion_.Info, effect.Options, options_.QuitEvent);
}

void EffectRendering::UpdateLength(const XStr &path)
{
    STQxAudioInfo &info = *conversion_.Info;
    info.FileSize = GetFileSize(path);
    // At 4 bytes per frame and 44,100 Hz this is 176,400, so 1,764,000 bytes last 10,000 ms. The
    // 64-bit factor keeps high rates from overflowing.
    const int64_t bytesPerSecond = int64_t(info.WFXEx.nBlockAlign) * info.WFXEx.nSamplesPerSec;
    info.Lengthmsec = info.FileSize * 1000 / std::max<int64_t>(bytesPerSecond, 1);
}
