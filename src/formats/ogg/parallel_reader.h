#pragma once

#include "formats/ogg/reader.h"

#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <vector>

// Decodes a long file with several threads, each of which takes the next piece. The samples are the same as
// without them: seeking is exact. What a thread stumbles over is left to the caller's own reader, which can
// tell what is wrong.
class ParallelReader : public OggAudioReader
{
public:
    using Open = std::function<std::unique_ptr<OggAudioReader>()>;   // none when that fails

    // The audio stands at the start. Without a known number of frames it does all the work.
    ParallelReader(OggAudioReader &audio, Open open, int64_t frames, uint32_t channels);

    int64_t Read(float *samples, int64_t frames) override;
    bool Seek(int64_t frame) override;

private:
    struct Piece {
        std::unique_ptr<OggAudioReader> Reader;
        int64_t First = 0;
        std::vector<float> Samples;
        std::future<bool> IsDecoded;   // can be asked once
    };

    void Begin();
    void Launch(std::unique_ptr<OggAudioReader> reader = nullptr);
    bool Decode(Piece &piece) const;
    bool TakePiece();

    OggAudioReader &audio_;
    const Open open_;
    const int64_t end_;
    const uint32_t channels_;
    const int64_t pieceFrames_;
    int64_t position_ = 0;
    int64_t next_ = 0;   // where the next piece to be decoded begins
    std::deque<std::unique_ptr<Piece>> pieces_;
    std::unique_ptr<Piece> spare_;   // keeps its memory
    bool begun_ = false;
};
