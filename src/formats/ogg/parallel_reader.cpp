/*
 * Decodes ahead on worker threads while the caller reads samples in order. Begin leaves a short
 * stretch to the caller's reader and launches the pieces after it; Read then copies from the front
 * of the queue, and each piece taken launches another one with the same reader. If a piece fails,
 * the queue is dropped and the caller's reader seeks to the position and does the rest. A seek
 * discards all pieces and starts over.
 */
#include "formats/ogg/parallel_reader.h"

#include <algorithm>

static constexpr int Threads = 2;
static constexpr int64_t PieceSamples = 1 << 20;

ParallelReader::ParallelReader(OggAudioReader &audio, Open open, int64_t frames, uint32_t channels)
    : audio_(audio), open_(std::move(open)), end_(frames < 0 ? INT64_MAX : frames), channels_(channels),
      pieceFrames_(PieceSamples / channels)
{
}

// The caller's reader does the first piece, while the others get to work.
void ParallelReader::Begin()
{
    // The caller's reader gets only a quarter of a piece, so that the first finished one is soon
    // used. In stereo, a piece has 524288 frames and the quarter 131072. If the length is unknown
    // or there is no way to open readers, next_ equals end_ and no thread starts.
    begun_ = true;
    next_ = end_ == INT64_MAX || !open_ ? end_ : position_ + pieceFrames_ / 4;
    for (int thread = 0; thread < Threads && next_ < end_; ++thread)
        Launch();
}

void ParallelReader::Launch(std::unique_ptr<OggAudioReader> reader)
{
    std::unique_ptr<Piece> piece = spare_ ? std::move(spare_) : std::make_unique<Piece>();
    piece->Reader = std::move(reader);
    piece->First = next_;
    piece->Samples.resize(static_cast<size_t>(std::min(pieceFrames_, end_ - next_)) * channels_);
    // The thread keeps a reference to the piece. It stays valid when the deque changes, since the
    // piece itself is on the heap.
    piece->IsDecoded = std::async(std::launch::async, &ParallelReader::Decode, this, std::ref(*piece));
    next_ += pieceFrames_;
    pieces_.push_back(std::move(piece));
}

bool ParallelReader::Decode(Piece &piece) const
{
    // This runs on the worker threads, so open_ can be called by two of them at once.
    if (!piece.Reader)
        piece.Reader = open_();
    if (!piece.Reader || !piece.Reader->Seek(piece.First))
        return false;
    const auto frames = static_cast<int64_t>(piece.Samples.size() / channels_);
    int64_t count = 1;
    for (int64_t done = 0; done < frames; done += count) {
        count = piece.Reader->Read(&piece.Samples[static_cast<size_t>(done) * channels_], frames - done);
        // An early end counts as a failure too, because the piece would have a hole at its end.
        if (count <= 0)
            return false;
    }
    return true;
}

bool ParallelReader::Seek(int64_t frame)
{
    position_ = frame;
    begun_ = false;
    // Destroying the future of a running std::async task waits for that task. So no thread still
    // writes to a piece after this, but the call can take as long as the decoding of a piece.
    pieces_.clear();
    return audio_.Seek(frame);
}

// The piece at the position, once it is there. Without it the caller's reader does all the rest.
bool ParallelReader::TakePiece()
{
    Piece &piece = *pieces_.front();
    // The future was already asked by an earlier Read that took only a part of this piece.
    if (!piece.IsDecoded.valid())
        return true;
    if (piece.IsDecoded.get()) {
        if (next_ < end_)
            Launch(std::move(piece.Reader));
        return true;
    }
    pieces_.clear();
    return false;
}

int64_t ParallelReader::Read(float *samples, int64_t frames)
{
    int64_t count;
    if (position_ >= end_)
        return 0;
    if (!begun_)
        Begin();
    if (pieces_.empty() || position_ < pieces_.front()->First) {
        count = audio_.Read(samples,
                            pieces_.empty() ? frames : std::min(frames, pieces_.front()->First - position_));
    } else if (TakePiece()) {
        const Piece &piece = *pieces_.front();
        const auto from = piece.Samples.begin() + (position_ - piece.First) * channels_;
        count = std::min(frames, (piece.Samples.end() - from) / channels_);
        std::copy_n(from, count * channels_, samples);
        if (from + count * channels_ == piece.Samples.end()) {
            spare_ = std::move(pieces_.front());
            pieces_.pop_front();
        }
    } else {
        // TakePiece has emptied the queue, so the repeated call goes to the caller's reader.
        // begun_ stays true, and no new pieces are launched until the next seek.
        return audio_.Seek(position_) ? Read(samples, frames) : -1;
    }
    if (count < 0)
        pieces_.clear();   // nobody knows how much was lost
    position_ += std::max<int64_t>(count, 0);
    return count;
}
