#include "engine/worker/effect_rendering.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/effect_context.h"

#include <algorithm>
#include <utility>

namespace
{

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

bool EffectRendering::Render(const BlockReader &readBlock, const EffectSlots &effects, const XStr &path)
{
    channel_.SendStatus(L"Action: Rendering For DSPs...");
    bool rendered = RenderSource(readBlock, path);
    for (const auto &slot : effects) {
        if (!rendered || control_.ShouldQuit())
            break;
        channel_.SendStatus(L"Action: Running DSP Effect " + slot->Effect.Path);
        rendered = slot->Live && !slot->Module.Has(Property::StaysInBlockLoop, slot->Effect.Options)
                       ? PassBlocks(*slot, path)
                       : PassWhole(*slot, path);
        UpdateLength(path);
    }
    return rendered;
}

bool EffectRendering::RenderSource(const BlockReader &readBlock, const XStr &path)
{
    XFile file;
    if (!file.Create(path))
        return Fail(FormatOpenFileError(path));
    for (STQxAudioBlock block; !block.Last;) {
        if (!readBlock(block))
            return false;
        if (!WriteBlock(file, block))
            return Fail(L"Error writing to temporary file, disk full?: " + GetLastErrorText());
    }
    return file.Close() || Fail(L"Error writing to temporary file, disk full?: " + GetLastErrorText());
}

// A live effect processes the rendered file block by block, and then no longer takes part in the block loop.
bool EffectRendering::PassBlocks(EffectSlot &slot, const XStr &path)
{
    const STQxAudioInfo before = *fluid_.Info;
    const XWaveFormat format(before);
    slot.InLoop = false;
    if (!slot.Module.BeginConversion(fluid_, slot.Effect.Options))
        return false;
    XFile input, output;
    const XTempFileNoCreate result(options_.CreateTemporaryFile(L"DSP"));
    if (!input.OpenRead(path) || !output.Create(result))
        return Fail(L"Error: Reading Temporary Rendered DSP file.");

    XMem piece(static_cast<size_t>(std::max<int64_t>(format.MSToBytes(500), format->nBlockAlign)));
    const int64_t size = input.GetSize();
    int64_t position = 0;
    for (STQxAudioBlock block; !block.Last;) {
        block.Data = piece.data();
        block.Length =
            static_cast<uint32_t>(std::min<int64_t>(static_cast<int64_t>(piece.size()), size - position));
        block.Info = before;
        block.PositionMs = format.BytesToMS(position);
        if (!input.ReadExactly(piece.data(), block.Length))
            return Fail(L"Error: Reading Temporary Rendered DSP file.");
        position += block.Length;
        block.Last = position >= size;
        if (!control_.MayContinue() || !slot.Module.PassAudioBlock(block))
            return false;
        if (!WriteBlock(output, block))
            return Fail(L"Error: Writing Temporary Rendered DSP file, disk full?.");
        if (block.Last)
            fluid_.Info->WFXEx = block.Info.WFXEx;
    }
    if (!output.Close() || !RenameFile(result, path))
        return Fail(
            L"Error: Copying Temporary Rendered Live-DSP file, over Temp Non-Live DSP file, disk full?.");
    return true;
}

bool EffectRendering::PassWhole(EffectSlot &slot, const XStr &path)
{
    ProgressCallback showProgress = [&, shown = 0](int percent) mutable {
        if (std::exchange(shown, percent) != percent)
            channel_.SendStatus(
                XStr::Printf(L"Action: Running DSP Effect %s (%d %%)", slot.Effect.Path, percent));
        if (!control_.MayContinue())
            throw KL::user_abort();
    };
    STModuleValue value;
    value.Data = &showProgress;
    slot.Module.Set(ProgressProperty, value);
    return slot.Module.PassNonLive(path, *fluid_.Info, slot.Effect.Options, options_.QuitEvent);
}

void EffectRendering::UpdateLength(const XStr &path)
{
    STQxAudioInfo &info = *fluid_.Info;
    info.FileSize = GetFileSize(path);
    const int64_t bytesPerSecond = int64_t(info.WFXEx.nBlockAlign) * info.WFXEx.nSamplesPerSec;
    info.Lengthmsec = info.FileSize * 1000 / std::max<int64_t>(bytesPerSecond, 1);
}
