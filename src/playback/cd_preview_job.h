#pragma once

#include "cdrip/encoding/blocks.h"
#include "core/threads/threads.h"
#include "playback/audio_output.h"

// Plays the blocks of a CD preview on a thread of its own, so that a slow drive delays no pause and no
// position. It plays one stretch of the track: a seek makes a new job for the same output.
class clPreviewJob
{
public:
    // The output is the job's while it lives. The position is where its first block lies in the track.
    clPreviewJob(clAudioOutput &output, int64_t startBytes, const std::atomic<bool> &paused);

    void PushBlock(RipBlockPointer block) { queue_.Push(std::move(block)); }
    void EndInput() { queue_.End(); }

    int64_t PlayedBytes() const { return playedBytes_; }       // from the start of the track
    bool IsFinished() const { return thread_.IsFinished(); }   // all was heard, or the output has failed

private:
    void PreviewThread(const XEvent &stop);

    clAudioOutput &output_;
    const std::atomic<bool> &paused_;
    EncodeBlockQueue queue_;
    std::atomic<int64_t> playedBytes_;
    XThread thread_;
};
