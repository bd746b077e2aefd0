/*
 * Encodes samples into a stream of frames and fills in the descriptor, header and seek table last,
 * when their values are known. Add passes samples to Collect, which calls WriteFrame for each full
 * frame; the encoded bytes reach the file through WriteAudio and Append, which advances end_ and
 * the digest. When a frame cannot be encoded, RestartWithLowerLevel begins a new stream, behind
 * the old one if that has finished frames. Finish must follow the last Add, since only it writes
 * the partial frame, the tables and the tail, and moves a restarted stream to offset 0.
 */
#include "formats/ape/writer.h"

#include "formats/ape/error.h"
#include "formats/ape/file_layout.h"
#include "formats/ape/reader.h"

#include <algorithm>
#include <limits>
#include <utility>

static constexpr int64_t SeekTableStart = sizeof(ApeDescriptor) + sizeof(ApeHeader);
// Frame starts are kept as 32-bit offsets, so the samples may not have more bytes than 32 bits can
// count.
static constexpr uint64_t MaxSourceBytes = std::numeric_limits<uint32_t>::max();

// Limits the estimate to what Add would accept, so that a wild value cannot reserve a huge seek
// table. With blocks of 4 bytes, at most 1073741823 blocks are expected.
ApeWriter::ApeWriter(XFile &file, const ApeFormat &format, uint64_t expectedBlocks, XMem sourceHeader)
    : file_(file), format_(format),
      expectedBlocks_(std::min(expectedBlocks, MaxSourceBytes / format.BlockBytes())),
      sourceHeader_(std::move(sourceHeader))
{
    // With 24 bits, the highest level hardly compresses better, and some decoders fail on loud audio.
    if (format_.BitsPerSample == 24)
        format_.Level = std::min(format_.Level, 4000);
    Begin();
}

void ApeWriter::Add(const void *samples, size_t bytes)
{
    // Begin does not reset this count, and a restart feeds its samples to Collect directly, so
    // samples that are encoded twice count once.
    sourceBytes_ += bytes;
    if (sourceBytes_ > MaxSourceBytes)
        throw std::runtime_error(ApeError::TooMuchData);
    Collect(static_cast<const uint8_t *>(samples), bytes);
}

void ApeWriter::Finish(const XMem &sourceTail)
{
    while (!samples_.empty())   // a change of the level leaves samples for another frame
        WriteFrame();
    // No frame at all means that Add never got a whole or partial block.
    if (frameStarts_.empty())
        throw std::runtime_error(ApeError::TooSmall);
    End(sourceTail);
    if (start_ > 0)
        MoveToStart();
}

void ApeWriter::Begin()
{
    MD5Init(digest_);
    audio_.clear();
    audioBytes_ = 0;
    frameStarts_.clear();
    // Rounds up, so that a partial last frame has an entry: 2500 expected blocks with 1000 per
    // frame give 3499 / 1000 = 3. The space for the descriptor, header and table is skipped here
    // and filled by End.
    seekTableSize_ = (expectedBlocks_ + format_.BlocksPerFrame() - 1) / format_.BlocksPerFrame();
    end_ = start_ + SeekTableStart + 4 * seekTableSize_;
    Append(sourceHeader_.data(), sourceHeader_.size());
}

void ApeWriter::Collect(const uint8_t *samples, size_t bytes)
{
    while (bytes) {
        // Computed again in each pass, because WriteFrame may lower the level and so change the
        // frame size. On entry to a pass, samples_ is always shorter than a frame, which keeps the
        // subtraction below from wrapping.
        const size_t frameBytes = format_.BlocksPerFrame() * format_.BlockBytes();
        const size_t part = std::min(bytes, frameBytes - samples_.size());
        samples_.insert(samples_.end(), samples, samples + part);
        samples += part;
        bytes -= part;
        if (samples_.size() == frameBytes)
            WriteFrame();
    }
}

void ApeWriter::WriteFrame()
{
    // Up to three bytes of the previous frame may still wait in audio_. A failed frame is cut off
    // behind them, and samples_ stays filled for the restart.
    const size_t blocks = samples_.size() / format_.BlockBytes(), pending = audio_.size();
    if (!EncodeApeFrame(format_, samples_.data(), blocks, audio_)) {
        audio_.resize(pending);
        return RestartWithLowerLevel();
    }
    samples_.clear();
    lastFrameBlocks_ = blocks;
    frameStarts_.push_back(audioBytes_);
    audioBytes_ += audio_.size() - pending;
    WriteAudio();
}

// Writes whole groups of four bytes in reverse order, as the format requires.
void ApeWriter::WriteAudio()
{
    // Of 10 bytes, 8 are written and 2 wait for the next frame, because a group may contain the
    // end of one frame and the start of the next.
    const auto whole = audio_.begin() + audio_.size() / 4 * 4;
    for (auto at = audio_.begin(); at != whole; at += 4)
        std::reverse(at, at + 4);
    Append(audio_.data(), audio_.size() / 4 * 4);
    audio_.erase(audio_.begin(), whole);
}

void ApeWriter::End(const XMem &sourceTail)
{
    // WriteAudio leaves 0 to 3 bytes, so this adds 4 to 1 and completes exactly one group. Nothing
    // remains in audio_ afterwards.
    const size_t padding = 4 - audio_.size();   // decoders read a little beyond the last frame
    audio_.resize(audio_.size() + padding);
    WriteAudio();
    Append(sourceTail.data(), sourceTail.size());

    // The estimate was too low. With 3 entries reserved and 5 frames written, everything behind
    // the table moves by 8 bytes. The digest stays valid, as the table enters it only below.
    if (frameStarts_.size() > seekTableSize_) {
        const size_t missing = 4 * (frameStarts_.size() - seekTableSize_);
        if (!file_.ShiftData(start_ + SeekTableStart + 4 * seekTableSize_, missing, false))
            throw ApeError::Write();
        seekTableSize_ = frameStarts_.size();
        end_ += missing;
    }
    std::vector<uint32_t> seekTable(seekTableSize_);
    // Offsets count from the start of this stream, not of the file, so they remain right after
    // MoveToStart. Surplus entries of a table that was reserved too large stay zero.
    const size_t firstFrame = SeekTableStart + 4 * seekTable.size() + sourceHeader_.size();
    std::ranges::transform(frameStarts_, seekTable.begin(),
                           [=](uint32_t start) { return firstFrame + start; });

    const ApeHeader header = {
        .Level = static_cast<uint16_t>(format_.Level),
        .Flags = sourceHeader_.empty() ? ApeNoSourceHeader : uint16_t(0),
        .BlocksPerFrame = format_.BlocksPerFrame(),
        .FinalFrameBlocks = lastFrameBlocks_,
        .Frames = static_cast<uint32_t>(frameStarts_.size()),
        .BitsPerSample = static_cast<uint16_t>(format_.BitsPerSample),
        .Channels = static_cast<uint16_t>(format_.Channels),
        .SampleRate = format_.SampleRate,
    };
    ApeDescriptor descriptor = {
        .SeekTableBytes = static_cast<uint32_t>(4 * seekTable.size()),
        .SourceHeaderBytes = static_cast<uint32_t>(sourceHeader_.size()),
        .AudioBytes = audioBytes_ + padding,
        .SourceTailBytes = static_cast<uint32_t>(sourceTail.size()),
    };
    // The digest covers the appended data first, then the header and the table. The descriptor is
    // left out because it contains the digest.
    MD5Update(digest_, &header, sizeof header);
    MD5Update(digest_, seekTable.data(), 4 * seekTable.size());
    MD5Final(descriptor.Digest, digest_);
    if (!file_.WriteAt(start_, &descriptor, sizeof descriptor) ||
        !file_.WriteAt(start_ + sizeof descriptor, &header, sizeof header) ||
        !file_.WriteAt(start_ + SeekTableStart, seekTable.data(), 4 * seekTable.size()))
        throw ApeError::Write();
}

// Some decoders fail when a sum exceeds 32 bits. Lower levels have shorter filters, and the lowest has none.
// This decodes the finished frames from the file and encodes them again after the old stream, which
// MoveToStart overwrites at the end.
void ApeWriter::RestartWithLowerLevel()
{
    // Moved out because Begin and Collect need an empty samples_, and Collect must not insert a
    // vector into itself.
    const XMem samples = std::exchange(samples_, {});
    const int64_t oldStart = start_;
    // End turns the finished frames into a complete stream that ApeReader can open. Without such
    // frames, start_ stays and Begin overwrites the failed attempt.
    if (!frameStarts_.empty()) {
        End({});
        start_ = end_;
    }
    // Must come after End, whose header states the level of the old frames.
    format_.Level -= 1000;
    Begin();
    if (start_ > oldStart) {
        // Reads the old stream while Collect appends behind it. A further restart in Collect
        // changes start_, but oldStart keeps pointing to the stream being read.
        ApeReader done(
            [&](int64_t at, void *out, size_t bytes) { return file_.ReadAt(oldStart + at, out, bytes); },
            start_ - oldStart);
        XMem part(65536 * format_.BlockBytes());
        while (const size_t blocks = done.Read(part.data(), 65536))
            Collect(part.data(), blocks * format_.BlockBytes());
    }
    // The samples of the failed frame follow those of the finished frames, which keeps their
    // order.
    Collect(samples.data(), samples.size());
}

void ApeWriter::MoveToStart()
{
    XMem part(1 << 20);
    // Each part is read completely before it is written to a lower offset, so an overlap of source
    // and target never destroys unread data. SetSize then cuts off the rest.
    for (int64_t at = start_; at < end_; at += part.size()) {
        part.resize(std::min<int64_t>(part.size(), end_ - at));
        if (!file_.ReadAt(at, part.data(), part.size()))
            throw std::runtime_error(ApeError::Read);
        if (!file_.WriteAt(at - start_, part.data(), part.size()))
            throw ApeError::Write();
    }
    if (!file_.SetSize(end_ - start_))
        throw ApeError::Write();
}

void ApeWriter::Append(const void *data, size_t bytes)
{
    // Whatever is appended enters the digest in the order of the calls, so a change of that order
    // changes the digest.
    MD5Update(digest_, data, bytes);
    if (!file_.WriteAt(end_, data, bytes))
        throw ApeError::Write();
    end_ += bytes;
}
