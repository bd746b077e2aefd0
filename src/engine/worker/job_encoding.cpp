// The block loop, which passes audio from the source through the live effects to the encoder.

#include "engine/worker/job.h"

#include "core/files/paths.h"

#include <algorithm>

#include <unistd.h>

// The share of decoding in the progress if the encoder begins only after it. Encoding takes much longer.
static constexpr int64_t StoringPercent = 10;

// Runs until the last block, a failed step or an error that a module has reported.
void clCoreConverterJob::EncodeBlocks()
{
    // For an encoder that starts after the last block, decoding fills the first 10 percent and
    // encoding the rest: 50 becomes 10 + 50 * 90 / 100 = 55.
    showEncoding_ = [this](int percent) {
        ShowEncoded(StoringPercent + percent * (100 - StoringPercent) / 100);
    };
    STModuleValue atEnd;
    // Points to a member, not a local, so the address outlives this function.
    atEnd.Data = &showEncoding_;
    atEnd.Number = static_cast<uint32_t>(control_.GoOnDescriptor());
    encodesAtEnd_ = encoder_.Set(Property::EncodesAtEnd, atEnd);
    StdReportDebug(L"============= CONVERSION BEGIN =============", channel_.Report());
    for (bool last = false; !last && !conversion_.Error && !channel_.HasSeenErrors();) {
        STQxAudioBlock block;
        if (!NextBlock(block)) {
            Fail();
            break;
        }
        // Kept before the effects get the block, since they may change Last.
        const bool sourceEnded = block.Last;
        ShowAction(WorkerStatus::InputAction, block.ActionText, lastInputText_);
        ShowProgress(block.PositionMs);
        if (!EncodeBlock(block))
            Fail();
        last = sourceEnded || block.Last;   // an effect may end the stream
        if (last)
            StdReportDebug(L"Processed last block, ending conversion", channel_.Report());
        if (last && !sourceEnded && !SkipRestOfInput())
            Fail();
    }
    StdReportDebug(L"============= CONVERSION END =============", channel_.Report());
    StdReportDebug(XStr::Printf(L"LastPCDone=%lld, EncoderError=%d, evtShouldQuit=%d", percent_,
                                conversion_.Error, control_.ShouldQuit()),
                   channel_.Report());
}

// Waits while the worker is paused, and while no data has arrived yet.
bool clCoreConverterJob::NextBlock(STQxAudioBlock &block)
{
    // Waits 0, 25, then 50 ms each time: short gaps cost little, and long ones don't keep the
    // processor busy.
    for (int pause = 0;; pause = std::min(pause + 25, 50)) {
        if (!control_.WaitWhilePaused() || (options_.FromStandardInput && !control_.WaitFor(STDIN_FILENO)))
            return false;
        if (!source_.NextBlock(block))
            return false;
        // An empty block ends the wait only if it is the last.
        if (block.Last || (block.Data && block.Length))
            return CutToFrames(block);
        usleep(static_cast<useconds_t>(pause) * 1000);
    }
}

// A parent process that sends the audio would take a closed pipe for a failure. It also reports its own
// failure only after the last audio.
bool clCoreConverterJob::SkipRestOfInput()
{
    for (STQxAudioBlock block; options_.FromStandardInput && options_.FromCommandFile && !block.Last;)
        if (!NextBlock(block))
            return false;
    return true;
}

// The effects change the block in place, in list order, and the encoder gets what they leave.
bool clCoreConverterJob::EncodeBlock(STQxAudioBlock &block)
{
    bool passed = true;
    // The call stands before "passed", so each live effect still gets the block after another has
    // failed.
    for (const auto &effect : effects_)
        if (effect->IsLive && effect->GetsBlocks)
            passed = effect->Module.PassAudioBlock(block) && passed;
    if (!passed) {
        StdReportDebug(L"Aborting due to DSP error", channel_.Report());
        return false;
    }
    // Keeps the decoder's text from being shown as the encoder's.
    block.ActionText.Clear();
    encodedAudio_ = encodedAudio_ || block.Length;
    if (!encoder_.EncodeBlock(block)) {
        StdReportDebug(L"Aborting due to encode error", channel_.Report());
        output_.NoteWriteError();
        return false;
    }
    ShowAction(WorkerStatus::OutputAction, block.ActionText, lastOutputText_);
    return true;
}

// With frames of 4 bytes, 1002 bytes leave a rest of 2: an error mid-stream, but cut to 1000 in
// the last block.
bool clCoreConverterJob::CutToFrames(STQxAudioBlock &block)
{
    const uint32_t rest = block.Length % std::max<uint32_t>(block.Info.WFXEx.nBlockAlign, 1);
    if (!rest)
        return true;
    if (!block.Last)
        return Fail(L"Error: Audio data contains incomplete samples mid-stream.");
    block.Length -= rest;
    StdReportInfo(L"Information: Audio data contains incomplete samples at end.", channel_.Report(),
                  "QxCoreConverter");
    return true;
}

void clCoreConverterJob::ShowProgress(int64_t positionMs)
{
    // A length of 0 counts as 1 ms, and a source that runs past its stated length stays at 100.
    const int64_t percent =
        std::min<int64_t>(positionMs * 100 / std::max<int64_t>(sourceInfo_.Lengthmsec, 1), 100);
    ShowEncoded(encodesAtEnd_ ? percent * StoringPercent / 100 : percent);
}

void clCoreConverterJob::ShowEncoded(int64_t percent)
{
    // If rendering took 40 percent, 50 percent of the encoding shows as 40 + 50 * 60 / 100 = 70.
    ShowPercent(renderedPercent_ + percent * (100 - renderedPercent_) / 100);
}

// Only a rise is shown. From 10 to 15 percent the stars go from 6 to 9, so three are added.
void clCoreConverterJob::ShowPercent(int64_t percent)
{
    constexpr int64_t maxStars = 60;   // the width of the ruler above them
    if (percent <= percent_)
        return;
    channel_.SendStatus(WorkerStatus::PercentDone, XStr::Printf(L"%lld %%", percent));
    for (int64_t star = percent_ * maxStars / 100; star < percent * maxStars / 100; ++star)
        channel_.Print(L"*", false);
    percent_ = percent;
}

// "last" keeps the previous text of one direction, so repeats and empty texts send nothing.
void clCoreConverterJob::ShowAction(WorkerStatus status, const XStr &text, XStr &last)
{
    if (text.IsEmpty() || text == last)
        return;
    last = text;
    channel_.SendStatus(status, text);
}
