#pragma once

#include "cdrip/encoding/blocks.h"
#include "core/threads/threads.h"
#include "playback/audio_output.h"

// Plays the blocks of a CD preview on a separate thread, so that a slow drive does not delay a pause or the
// shown position. A seek creates a new job for the same output.
class clPreviewJob
{
public:
    // Only the job may use the output while it exists. startBytes is the position of the
    // first block in the track.
    clPreviewJob(clAudioOutput &output, int64_t startBytes, const std::atomic<bool> &paused);

    void PushBlock(RipBlockPointer block) { queue_.Push(std::move(block)); }
    void EndInput() { queue_.End(); }

    int64_t PlayedBytes() const { return playedBytes_; }       // from the start of the track
    bool IsFinished() const { return thread_.IsFinished(); }   // everything was played, or the output failed

private:
    void PreviewThread(const XEvent &stop);

    clAudioOutput &output_;
    const std::atomic<bool> &paused_;
    EncodeBlockQueue queue_;
    std::atomic<int64_t> playedBytes_;
    XThread thread_;
};
