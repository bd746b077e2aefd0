/*
 * Passes queued blocks to the output every 25 ms and derives the played position from the bytes
 * sent minus those still buffered.
 */
#include "playback/cd_preview_job.h"

#include <cmath>

clPreviewJob::clPreviewJob(clAudioOutput &output, int64_t startBytes, const std::atomic<bool> &paused)
    : output_(output), paused_(paused), playedBytes_(startBytes)
{
    thread_.Start([this](XEvent &stop) { PreviewThread(stop); });
}

void clPreviewJob::PreviewThread(const XEvent &stop)
{
    constexpr uint32_t pollMs = 25;
    SetCurrentThreadName("PreviewThread");
    int64_t sentBytes = playedBytes_;
    bool isPaused = paused_, isFlushed = false;
    output_.SetPaused(isPaused);
    do {
        output_.ThrowIfFailed();
        if (isPaused != paused_)
            output_.SetPaused(isPaused = !isPaused);
        // A block is taken only if all of it fits, so Write leaves no rest that would have to be
        // kept.
        for (RipBlockPointer block;
             output_.GetFreeBytes() >= sizeof STRipBlock::Data && (block = queue_.TryPop());)
            sentBytes += static_cast<int64_t>(output_.Write(block->Audio.data(), block->Audio.size()));
        if (!isFlushed && !isPaused && queue_.IsDrained()) {
            output_.Flush();
            isFlushed = true;
        }
        const double buffered = output_.GetBufferedSeconds();
        // At 176400 bytes per second, 352800 bytes sent and 0.5 s buffered give a position of
        // 264600.
        playedBytes_ =
            std::max<int64_t>(sentBytes - std::llround(buffered * CDFramesPerSecond * CDBytesPerFrame), 0);
        if (isFlushed && buffered == 0)
            return;
    } while (!stop.Wait(pollMs));
}
